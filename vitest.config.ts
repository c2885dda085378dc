import path from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

const at = (file: string) => path.join(import.meta.dirname, file)

export default defineConfig({
  plugins: [vue()],
  test: {
    reporters: ['default', './tests/closing-line.ts'],
    projects: [
      {
        extends: true,
        test: {
          name: 'main',
          include: ['src/**/*.test.ts', 'sim/**/*.test.ts'],
          exclude: ['**/*.dom.test.ts'],
          setupFiles: ['sim/windows/test-pc.ts'],
          alias: { electron: at('sim/desktop/index.ts'), 'original-fs': 'node:fs' },
        },
      },
      {
        extends: true,
        // What needs a page, wherever it stands.
        test: {
          name: 'ui',
          include: ['ui/**/*.test.ts', 'src/**/*.dom.test.ts'],
          environment: 'happy-dom',
        },
      },
      {
        extends: true,
        test: {
          name: 'program',
          include: ['tests/**/*.test.ts'],
          globalSetup: ['tests/built.ts'],
          testTimeout: 30_000,
          hookTimeout: 30_000,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})

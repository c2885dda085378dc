import path from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { findHeadlessShell } from './sim/desktop/find-chromium.cjs'
import { PATIENCE_MS } from './sim/patience.ts'
import LongestFirst from './tests/longest-first.ts'

/** A test outlasts a wait in vain, whose failure says what was missing. */
const limits = (waits: number) => ({
  testTimeout: waits * PATIENCE_MS,
  hookTimeout: waits * PATIENCE_MS,
})

const at = (file: string) => path.join(import.meta.dirname, file)

const { SIM_SCREEN, SIM_CHROMIUM = SIM_SCREEN ? undefined : findHeadlessShell() } = process.env

export default defineConfig({
  plugins: [vue()],
  test: {
    env: SIM_CHROMIUM ? { SIM_CHROMIUM } : {},
    setupFiles: ['tests/patience.ts'],
    ...limits(2),
    teardownTimeout: PATIENCE_MS,
    sequence: { sequencer: LongestFirst },
    maxWorkers: '100%',
    expect: { poll: { timeout: PATIENCE_MS } },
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
          // The same in one file: its hundreds take longer to load than most tests to run.
          alias: [
            {
              find: /^element-plus$/,
              replacement: at('node_modules/element-plus/dist/index.full.mjs'),
            },
          ],
          pool: 'threads',
        },
      },
      {
        extends: true,
        test: {
          name: 'program',
          include: ['tests/**/*.test.ts'],
          globalSetup: ['tests/built.ts'],
          ...limits(5),
          // Tests in which a command must outlive the program start them as processes.
          env: { SIM_COMMANDS: 'in-process' },
        },
      },
    ],
  },
})

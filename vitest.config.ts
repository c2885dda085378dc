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

/** Packages of hundreds of files, each in one: they take longer to load than most tests to run. */
const inOneFile = (name: string, file: string) => ({
  find: new RegExp(`^${name}$`),
  replacement: at(`node_modules/${name}/${file}`),
})
const pdfLib = inOneFile('@cantoo/pdf-lib', 'dist/pdf-lib.min.js')

// Set here because threads cannot change it: the days of the shop begin at its own midnight.
process.env.TZ = 'Asia/Shanghai'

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
          alias: [
            { find: /^electron$/, replacement: at('sim/desktop/index.ts') },
            { find: /^original-fs$/, replacement: 'node:fs' },
            pdfLib,
          ],
          pool: 'threads',
        },
      },
      {
        extends: true,
        // What needs a page, wherever it stands.
        test: {
          name: 'ui',
          include: ['ui/**/*.test.ts', 'src/**/*.dom.test.ts'],
          environment: 'happy-dom',
          alias: [inOneFile('element-plus', 'dist/index.full.mjs')],
          pool: 'vmThreads',
        },
      },
      {
        extends: true,
        test: {
          name: 'program',
          include: ['tests/**/*.test.ts'],
          globalSetup: ['tests/built.ts'],
          alias: [pdfLib],
          ...limits(5),
          env: {
            // What is to outlive the program gets a process all the same.
            SIM_COMMANDS: 'in-process',
            // As bare as a container's, behind a company's proxy: the simulated shop needs neither.
            LC_ALL: 'C',
            http_proxy: 'http://127.0.0.1:9',
          },
        },
      },
    ],
  },
})

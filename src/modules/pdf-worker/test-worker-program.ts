import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { APPLICATION_ROOT } from '../../shared/packaged-files'

/** Builds the worker's program for one test file. */
export function buildWorkerProgram(): string {
  const file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'worker-')), 'pdf-worker.cjs')
  // In a process of its own: the bundler would take this one for Windows.
  const bundler = path.join(APPLICATION_ROOT, 'node_modules/rolldown/bin/cli.mjs')
  const source = path.join(import.meta.dirname, 'child/index.ts')
  const options = [source, '--file', file, '--format', 'cjs', '--platform', 'node']
  execFileSync(process.execPath, [bundler, ...options], { stdio: 'pipe' })
  return file
}

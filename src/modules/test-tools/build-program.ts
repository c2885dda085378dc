import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { APPLICATION_ROOT } from '../../shared/packaged-files'

/** Builds a program for one test file, which starts it as a process of its own. */
export function buildProgram(source: string): string {
  const { name } = path.parse(source)
  const file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), `${name}-`)), `${name}.cjs`)
  // In a process of its own: the bundler would take this one for Windows.
  const bundler = path.join(APPLICATION_ROOT, 'node_modules/rolldown/bin/cli.mjs')
  const options = [source, '--file', file, '--format', 'cjs', '--platform', 'node']
  execFileSync(process.execPath, [bundler, ...options], { stdio: 'pipe' })
  return file
}

// Plays what can happen to the program in a shop, and leaves a picture of each in out/pictures.
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { setUp } from './setup.mjs'

setUp()
const root = path.join(import.meta.dirname, '..')
const vitest = path.join(root, 'node_modules/vitest/vitest.mjs')
process.exitCode = spawnSync(process.execPath, [vitest, 'run', '--project', 'program'], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, ALL_LOOKS: 'yes', PICTURES: 'yes' },
}).status

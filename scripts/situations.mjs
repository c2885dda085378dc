// Plays what can happen to the program in a shop, and leaves a picture of each in out/pictures.
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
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

// The README's picture shows the program as it is now.
const board = 'out/pictures/screens/print/a shop at work.en-US.light.670.png'
if (process.exitCode === 0)
  fs.copyFileSync(path.join(root, board), path.join(root, 'docs/board.png'))

// Measures what must stay fast, each beside a yardstick of the same run.
import { spawnSync } from 'node:child_process'
import { setUp } from './setup.mjs'

setUp()
const { build, root } = await import('./build.mjs')
await build()
await build(['bench', 'screens'])
process.exitCode = spawnSync(process.execPath, ['out/bench/index.cjs'], {
  cwd: root,
  stdio: 'inherit',
}).status

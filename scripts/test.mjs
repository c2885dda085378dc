// Checks everything that lands: types, lint and format, the tests, and what would be packaged.
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { setUp } from './setup.mjs'

setUp()
const { build, root } = await import('./build.mjs')

const tool = (name) => path.join(root, 'node_modules/.bin', name)

const run = (command, args) =>
  spawnSync(command, args, { cwd: root, stdio: 'inherit' }).status === 0

function check(title, command, args) {
  const isGood = run(command, args)
  console.log(`${isGood ? '✓' : '✗'} ${title}`)
  return isGood
}

const types = ['src', 'src/preload', 'sim', 'tests', 'bench'].map((project) =>
  check(`types of ${project}`, tool('tsc'), ['-p', project]),
)
const results = [
  ...types,
  check('types of ui', tool('vue-tsc'), ['-p', 'ui']),
  check('lint and format', tool('biome'), ['check', '--error-on-warnings', '.']),
]
await build()
results.push(check('what is packaged', process.execPath, ['pack/check.mjs']))
// Last, because it ends with the line that counts the tests.
results.push(run(tool('vitest'), ['run']))
process.exitCode = results.every(Boolean) ? 0 : 1

// Checks everything that lands: types, lint and format, the tests, and what would be packaged.
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { setUp } from './setup.mjs'

setUp()
const { build, root } = await import('./build.mjs')

const tool = (name) => path.join(root, 'node_modules/.bin', name)

function check(title, command, args) {
  const started = Date.now()
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit' })
  console.log(
    `${status === 0 ? '✓' : '✗'} ${title} (${((Date.now() - started) / 1000).toFixed(1)} s)`,
  )
  return status === 0
}

const types = ['src', 'src/preload', 'sim', 'tests', 'bench'].map((project) =>
  check(`types of ${project}`, tool('tsc'), ['-p', project]),
)
const clean = [
  ...types,
  check('types of ui', tool('vue-tsc'), ['-p', 'ui']),
  check('lint and format', tool('biome'), ['check', '--error-on-warnings', '.']),
].every(Boolean)
await build()
const packaged = check('what is packaged', process.execPath, ['pack/check.mjs'])
const tested = check('tests', tool('vitest'), ['run'])
process.exitCode = clean && packaged && tested ? 0 : 1

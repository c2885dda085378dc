// Checks everything that lands: types, lint and format, what would be packaged, and the tests.
import { execFile, spawnSync } from 'node:child_process'
import path from 'node:path'
import { setUp } from './setup.mjs'

setUp({ forTests: true })
const { build, root } = await import('./build.mjs')

const tool = (name) => path.join(root, 'node_modules/.bin', name)

/** A line for each check; what a failed one says stands above it. */
const check = (title, command, args) =>
  new Promise((resolve) => {
    const options = { cwd: root, maxBuffer: Number.POSITIVE_INFINITY }
    execFile(command, args, options, (error, stdout, stderr) => {
      if (error) console.log(`${stdout}${stderr}`.trim() || error.message)
      console.log(`${error ? '✗' : '✓'} ${title}`)
      resolve(!error)
    })
  })

const results = await Promise.all([
  ...['src', 'src/preload', 'src/modules/pdf-worker/child', 'sim', 'tests', 'bench'].map(
    (project) => check(`types of ${project}`, tool('tsc'), ['-p', project]),
  ),
  check('types of ui', tool('vue-tsc'), ['-p', 'ui']),
  check('lint and format', tool('biome'), ['check', '--error-on-warnings', '.']),
  build().then(async () => {
    const packed = await check('what is packaged', process.execPath, ['pack/check.mjs'])
    // The packaging's tools are there by now.
    const script = ['pack/check-installer.mjs']
    return (await check("the installer's script", process.execPath, script)) && packed
  }),
])
// Last, because they end with the line that counts them.
const tests = spawnSync(tool('vitest'), ['run'], { cwd: root, stdio: 'inherit' })
process.exitCode = tests.status === 0 && results.every(Boolean) ? 0 : 1

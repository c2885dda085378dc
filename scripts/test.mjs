// Checks everything that lands: types, lint and format, what would be packaged, and the tests.
import { execFile, spawn } from 'node:child_process'
import path from 'node:path'
import { setUp } from './setup.mjs'

setUp({ forTests: true })
const { build, FOR_TESTS, root } = await import('./build.mjs')
await build(FOR_TESTS)

const tool = (name) => path.join(root, 'node_modules/.bin', name)

/** Ten times as quick as the one written in JavaScript, which the check of the page's files still needs. */
const NATIVE_TSC = path.join(root, 'node_modules/typescript-native/bin/tsc')

/** What failed checks say: told last, or the lines of the tests would bury it. */
const complaints = []

const check = (title, command, args) =>
  new Promise((resolve) => {
    const options = { cwd: root, maxBuffer: Number.POSITIVE_INFINITY }
    execFile(command, args, options, (error, stdout, stderr) => {
      if (error) complaints.push(`${`${stdout}${stderr}`.trim() || error.message}\n✗ ${title}`)
      else console.log(`✓ ${title}`)
      resolve()
    })
  })

/** Checks again only what has changed since the last run. */
const checkTypes = (project, command, args = []) => {
  const memory = path.join(root, `node_modules/.cache/types/${project}.json`)
  const incremental = ['--incremental', '--tsBuildInfoFile', memory]
  return check(`types of ${project}`, command, [...args, '-p', project, ...incremental])
}

const runTests = () =>
  new Promise((resolve) => {
    // Every core has a test of its own: helper threads would only be in the way.
    const vitest = ['--single-threaded', path.join(root, 'node_modules/vitest/vitest.mjs'), 'run']
    spawn(process.execPath, vitest, { cwd: root, stdio: 'inherit' })
      .on('error', (error) => resolve(complaints.push(error.message)))
      .on('exit', resolve)
  })

// Side by side: the tests wait for many a thing, and leave the machine time for the rest.
const [failed] = await Promise.all([
  runTests(),
  ...['src', 'src/preload', 'src/modules/pdf-worker/child', 'sim', 'tests', 'bench'].map(
    (project) => checkTypes(project, process.execPath, [NATIVE_TSC]),
  ),
  checkTypes('ui', tool('vue-tsc')),
  check('lint and format', tool('biome'), ['check', '--error-on-warnings', '.']),
  check('what is packaged', process.execPath, ['pack/check.mjs']).then(() =>
    // The packaging's tools are there by now.
    check("the installer's script", process.execPath, ['pack/check-installer.mjs']),
  ),
])
for (const complaint of complaints) console.log(complaint)
process.exitCode = failed !== 0 || complaints.length ? 1 : 0

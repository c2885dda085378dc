// Starts the terminal in a simulated shop. With --dev: the page from the development server, the
// developer tools, and a new start of the program whenever its code changes.
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { endWith } from './lifetime.mjs'
import { setUp } from './setup.mjs'

setUp({ forPerson: true })
const { build, root } = await import('./build.mjs')

// The desktop platform itself runs on Windows; there the program is always a development run.
const isWindows = process.platform === 'win32'
const isDevelopment = isWindows || process.argv.includes('--dev')

/** Where the simulated cloud listens when nobody tells it otherwise. */
const CLOUD = 'http://127.0.0.1:4100'

const inRoot = { cwd: root, stdio: 'inherit' }
/** The shop ends when this channel closes: a killed process cannot tell it. */
const startShop = (...args) =>
  spawn(process.execPath, ['out/sim/start.cjs', ...args], {
    ...inRoot,
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  })

if (!isDevelopment) {
  await build()
  const shop = startShop()
  endWith(shop)
  shop.once('exit', (code) => process.exit(code ?? 0))
} else {
  const { startPageServer } = await import('./page-server.mjs')
  process.env.PAGE_SERVER = (await startPageServer(CLOUD)).address
  await build(['main', 'preload', 'sim'])
  restartOnChange(isWindows ? await onWindows() : () => startShop('--dev'))
}

/** Real Electron with the simulated cloud, whose addresses lie beside the platform's own files. */
async function onWindows() {
  const cloud = spawn(process.execPath, ['out/sim/cloud.cjs', '--store', '.sim/shop.json'], {
    ...inRoot,
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  endWith(cloud)
  const deployment = await new Promise((resolve) => cloud.once('message', resolve))
  const { default: electron } = await import('electron')
  const resources = path.join(path.dirname(electron), 'resources')
  fs.writeFileSync(path.join(resources, 'deployment.json'), JSON.stringify(deployment, null, 2))
  return () => spawn(electron, ['.'], inRoot)
}

function restartOnChange(start) {
  let program
  let restarting = false
  const run = () => {
    program = start()
    program.once('exit', (code) => {
      if (restarting) run()
      else process.exit(code ?? 0)
      restarting = false
    })
  }
  run()
  endWith({ kill: (signal) => program.kill(signal) })

  let waiting
  fs.watch(path.join(root, 'src'), { recursive: true }, () => {
    clearTimeout(waiting)
    waiting = setTimeout(async () => {
      try {
        if (!(await build(['main', 'preload'])).length) return
        restarting = true
        program.kill()
      } catch (error) {
        console.error(error.message)
      }
    }, 200)
  })
}

// Stands for the process watchdog: starts the program again when it was killed, until it is told to
// stand down.
const { spawn } = require('node:child_process')
const fs = require('node:fs')
const path = require('node:path')
const { wasKilled } = require('../killed-programs.cjs')
const { startProgram } = require('../program.cjs')

const LOOK_EVERY_MS = 200

const { args, note } = startProgram('watchdog.exe')
const option = (name) => args[args.indexOf(name) + 1]
const stopSignal = path.join(option('--userdata'), 'watchdog-stop')

setInterval(() => {
  if (fs.existsSync(stopSignal)) process.exit()
  if (!wasKilled()) return
  note({ restarts: option('--exe') })
  // Nobody holds the other end of the pipe by which the first start got its orders.
  const env = { ...process.env, SIM_STARTER: '' }
  spawn(option('--exe'), { detached: true, stdio: 'ignore', env }).unref()
}, LOOK_EVERY_MS)

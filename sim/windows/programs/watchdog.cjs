// Stands for the process watchdog. It watches nothing: it runs until it is told to stand down.
const fs = require('node:fs')
const path = require('node:path')
const { endWhen } = require('../lifetime.cjs')
const { startProgram } = require('../program.cjs')

const { args } = startProgram('watchdog.exe')
const userData = args[args.indexOf('--userdata') + 1]
endWhen(() => fs.existsSync(path.join(userData, 'watchdog-stop')))

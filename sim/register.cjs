// Loaded before the program (node --require): makes this process one of a Windows PC, on which the
// module `electron` is the simulated desktop platform.
const fs = require('node:fs')
const Module = require('node:module')
const os = require('node:os')
const path = require('node:path')
const { openArchive } = require('./desktop/archive.cjs')
const { attachPrinters } = require('./printers/attach.cjs')
const { attachCommands } = require('./windows/child-processes.cjs')
const { readState } = require('./windows/pc-folder.cjs')

const pc = process.env.SIM_PC
if (!pc) throw new Error('SIM_PC is not set: it names the folder of the simulated shop PC')

const windows = path.join(pc, 'windows')
const system = readState(windows, 'system')
os.release = () => system.release
os.hostname = () => system.hostname
os.uptime = () => (Date.now() - Number(process.env.SIM_SWITCHED_ON)) / 1000
Object.defineProperty(process, 'platform', { value: 'win32', enumerable: true, configurable: true })
const resources = path.join(pc, 'program/resources')

// The processes that the program forks get this file too. They run as plain Node: without the platform's
// module, and without its place on the disk.
const isProgram = !process.send
if (isProgram) {
  process.resourcesPath = resources
  process.type = 'browser'
  process.env.SIM_PROGRAM = String(process.pid)
}

const { missingFiles } = readState(windows, 'desktop-faults')
const originalFs =
  process.env.SIM_PACKAGED === '1'
    ? openArchive(path.join(resources, 'app.asar'), missingFiles)
    : fs
const { _load: load, _resolveFilename: resolve } = Module
Module._load = function (name, ...rest) {
  return name === 'original-fs' ? originalFs : load.call(this, name, ...rest)
}
Module._resolveFilename = function (name, ...rest) {
  if (name !== 'electron') return resolve.call(this, name, ...rest)
  if (isProgram) return path.join(__dirname, '../out/sim/electron.cjs')
  const error = new Error("Cannot find module 'electron': a forked process has no platform")
  throw Object.assign(error, { code: 'MODULE_NOT_FOUND' })
}
attachCommands()
attachPrinters()
Module.syncBuiltinESMExports()

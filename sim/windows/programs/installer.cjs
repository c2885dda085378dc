// Stands for the installer of a release, with the steps of pack/installer.nsh: "/update" hands over to a
// copy, which replaces the program when it has ended, and starts the new one. Its faults stand in
// faults.json under "installer". With `args` "/update": `exitCode` ends it at once, `hang` lets it do
// nothing at all. With `args` "/replace" an `exitCode` lets the installation fail, the data still aside,
// and `hang` holds it up before its first step, until the fault is taken away.
const { spawn } = require('node:child_process')
const fs = require('node:fs')
const path = require('node:path')
const { setTimeout: pause } = require('node:timers/promises')
const { takeFault } = require('../command.cjs')
const { passedOn } = require('../lifetime.cjs')
const { appendToLog, changeState, readState } = require('../pc-folder.cjs')
const { findProcesses } = require('../processes.cjs')
const { startProgram } = require('../program.cjs')

const DATA_FOLDERS = [
  'olvane-tavrik',
  '澜舟印坊',
  'self-service-print-system',
  'self-service-printing',
]
const PROGRAM = 'olvane-tavrik.exe'
const PATIENCE_MS = 10_000

const {
  SIM_PC: root = '',
  SIM_COMMAND_LINE: line = '',
  APPDATA = '',
  LOCALAPPDATA = '',
} = process.env
const windows = path.join(root, 'windows')
const [, , file = ''] = process.argv
const log = (entry) =>
  appendToLog(path.join(root, 'log'), 'commands', { command: 'installer', ...entry })

/** All behind "/D=" is the folder, blanks included; quotes would become part of it. */
function readCommandLine() {
  const [, options, folder] = /^(?:"[^"]*"|\S+) (.*) \/D=(.*)$/.exec(line) ?? []
  if (!folder || !fs.existsSync(path.join(folder, PROGRAM))) throw new Error(`no program: ${line}`)
  return { options, folder }
}

function start(program, args = [], commandLine = undefined) {
  const env = { ...process.env, SIM_COMMAND_LINE: commandLine }
  spawn(program, args, { detached: true, stdio: passedOn(), env }).unref()
}

/** Windows moves no folder with an open file in it, and this one lies among the data. */
function handOver(folder) {
  const copy = path.join(LOCALAPPDATA, 'olvane-tavrik-updater/installer.exe')
  fs.mkdirSync(path.dirname(copy), { recursive: true })
  fs.copyFileSync(file, copy)
  start(process.execPath, [__filename, copy], `"${copy}" /replace /S /D=${folder}`)
}

async function replace(folder) {
  log({ line })
  const version = /installer of version ([\w.-]+)\.\n/.exec(fs.readFileSync(file, 'latin1'))?.[1]
  if (!version) throw new Error('this file is no installer')
  while (isHeldUp()) await pause(100)
  await endPrograms(folder)
  moveData('', '.update-backup')
  const isFaulty = takeFault('installer', [line]) !== undefined
  if (!isFaulty) {
    changeState(windows, 'system', (system) => ({ ...system, programVersion: version }))
    moveData('.update-backup', '')
    leaveTraces(version, folder)
  }
  log({ installed: isFaulty ? null : version })
  start(path.join(folder, PROGRAM))
}

const isHeldUp = () =>
  readState(windows, 'faults').some(
    ({ command, args, hang }) => command === 'installer' && args === '/replace' && hang,
  )

/** Waits for the program to end by itself, and ends what still runs from its folder. */
async function endPrograms(folder) {
  const running = (names) =>
    names.flatMap((name) => findProcesses(readState(windows, 'processes'), name))
  for (let waited = 0; waited < PATIENCE_MS && running([PROGRAM]).length; waited += 100) {
    await pause(100)
  }
  const installed = fs.readdirSync(folder, { recursive: true }).map((file) => path.basename(file))
  for (const { pid } of running(installed)) process.kill(pid, 'SIGKILL')
}

function moveData(from, to) {
  for (const name of DATA_FOLDERS) {
    const folder = path.join(APPDATA, name)
    if (fs.existsSync(folder + from)) fs.renameSync(folder + from, folder + to)
  }
}

function leaveTraces(version, folder) {
  const data = path.join(APPDATA, 'olvane-tavrik')
  const backup = path.join(data, 'backup', version)
  fs.mkdirSync(backup, { recursive: true })
  fs.copyFileSync(path.join(folder, 'resources/app.asar'), path.join(backup, 'app.pack'))
  fs.writeFileSync(path.join(data, '.cold_update_marker'), '')
}

async function run() {
  startProgram('installer.exe')
  const { options, folder } = readCommandLine()
  if (options === '/replace /S') return replace(folder)
  if (options !== '/update /S /updated') throw new Error(`unknown options: ${options}`)
  const fault = takeFault('installer', [line])
  log({ line })
  if (fault?.exitCode) process.exit(fault.exitCode)
  if (!fault?.hang) handOver(folder)
  return fault?.hang
}

run()
  .then((isHanging) => isHanging || process.exit(0))
  .catch((error) => {
    log({ error: error.message })
    process.exit(1)
  })

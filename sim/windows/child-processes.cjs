// What happens when a process of the simulated PC starts a Windows command, or the PDF viewer: the start
// may be refused, and the command can be answered without starting anything.
const { ChildProcess } = require('node:child_process')
const fs = require('node:fs')
const path = require('node:path')
const { takeFault } = require('./command.cjs')
const { endTogether } = require('./common-end.cjs')
const { answerChild } = require('./in-process.cjs')
const { passedOn } = require('./lifetime.cjs')

/** Which commands this process answers itself; they end with it. */
const ANSWERED_HERE = {
  none: () => false,
  'in-process': ({ detached }) => !detached,
  'all in-process': () => true,
}
let isAnsweredHere = ANSWERED_HERE[process.env.SIM_COMMANDS] ?? ANSWERED_HERE.none

/**
 * From now on this process answers its Windows commands itself: for tests with many calls, or with a
 * clock of their own. Synchronous calls still start a process.
 */
function answerInProcess(isWanted = true) {
  isAnsweredHere = ANSWERED_HERE[isWanted ? 'all in-process' : 'none']
}

/** Takes over the start of commands, once in each process of the PC. */
function attachCommands() {
  const { spawn } = ChildProcess.prototype
  if (spawn.name === 'spawnOnPc') return
  ChildProcess.prototype.spawn = function spawnOnPc(given) {
    const start = (options) => {
      const error = spawn.call(this, options)
      if (!options.detached && isOfPc(options.file)) endTogether(this)
      return error
    }
    const found = commandOf(given.file) ?? viewerOf(given.file) ?? installerOf(given.file)
    if (!found) return start(given)
    const { name, script, file } = found
    const options = { ...given, file }
    const code = takeFault(name, options.args.slice(1), true)?.startError
    if (!code && name === 'installer') return start(asWindowsWould(script, options))
    if (!code) return isAnsweredHere(options) ? answerChild(this, script, options) : start(options)
    // A missing program is reported by an event; a start that Windows forbids fails at once.
    if (code === 'ENOENT') return spawn.call(this, { ...options, cwd: '/no such folder' })
    throw Object.assign(new Error(`spawn ${code}`), { code, syscall: 'spawn' })
  }
}

/** The browser that shows the windows is not: it needs a moment to store what its pages have. */
const isOfPc = (file) =>
  file === process.execPath ||
  commandOf(file) !== undefined ||
  path.resolve(file).startsWith(path.resolve(process.env.SIM_PC ?? ''))

/** @param {string} file in any letter case; nothing when it is no command of this PC */
function commandOf(file) {
  const system32 = path.join(process.env.SIM_PC ?? '', 'windows/System32')
  if (![system32, '.'].includes(path.dirname(file))) return
  const name = path
    .basename(file)
    .toLowerCase()
    .replace(/\.exe$/, '')
  const script = path.join(__dirname, 'commands', `${name}.cjs`)
  if (!fs.existsSync(path.join(system32, path.basename(file))) || !fs.existsSync(script)) return
  const folder = /^.*[\\/]/.exec(file)?.[0] ?? ''
  return { name, script, file: `${folder}${path.basename(file).toLowerCase()}` }
}

/** The one program of the installation that does its work and ends, as a command does. */
function viewerOf(file) {
  const name = 'pdf-viewer'
  if (path.basename(file) !== 'SumatraPDF-3.4.6-32.exe' || !fs.existsSync(file)) return
  return { name, script: path.join(__dirname, 'programs', `${name}.cjs`), file }
}

/** A downloaded installer is no program here. */
function installerOf(file) {
  const name = 'installer'
  if (path.basename(path.dirname(file)) !== 'updateData' || !fs.existsSync(file)) return
  return { name, script: path.join(__dirname, 'programs', `${name}.cjs`), file }
}

/** The installer reads its command line itself, so its stand-in gets the one that Windows would make. */
function asWindowsWould(script, { file, args, windowsVerbatimArguments, envPairs, ...options }) {
  const quote = (arg) => (/[\s"]/.test(arg) ? `"${arg.replaceAll('"', '\\"')}"` : arg)
  const line = windowsVerbatimArguments ? args.join(' ') : args.map(quote).join(' ')
  return {
    ...options,
    file: process.execPath,
    args: [process.execPath, script, file],
    envPairs: [...envPairs, `SIM_COMMAND_LINE=${line}`],
    stdio: passedOn(),
  }
}

module.exports = { answerInProcess, attachCommands }

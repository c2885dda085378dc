// What happens when a process of the simulated PC starts a Windows command: the start may be refused,
// and the command can be answered without starting anything.
const { ChildProcess } = require('node:child_process')
const fs = require('node:fs')
const path = require('node:path')
const { takeFault } = require('./command.cjs')
const { answerChild } = require('./in-process.cjs')

let isInProcess = process.env.SIM_COMMANDS === 'in-process'

/**
 * From now on this process answers its Windows commands itself: for tests with many calls, or with a
 * clock of their own. Synchronous calls still start a process.
 */
function answerInProcess(isWanted = true) {
  isInProcess = isWanted
}

/** Takes over the start of commands, once in each process of the PC. */
function attachCommands() {
  const { spawn } = ChildProcess.prototype
  if (spawn.name === 'spawnOnPc') return
  ChildProcess.prototype.spawn = function spawnOnPc(given) {
    const name = commandName(given.file)
    if (!name) return spawn.call(this, given)
    const folder = /^.*[\\/]/.exec(given.file)?.[0] ?? ''
    const options = { ...given, file: `${folder}${path.basename(given.file).toLowerCase()}` }
    const code = takeFault(name, options.args.slice(1), true)?.startError
    if (!code) return isInProcess ? answerChild(this, name, options) : spawn.call(this, options)
    // A missing program is reported by an event; a start that Windows forbids fails at once.
    if (code === 'ENOENT') return spawn.call(this, { ...options, cwd: '/no such folder' })
    throw Object.assign(new Error(`spawn ${code}`), { code, syscall: 'spawn' })
  }
}

/** @param {string} file in any letter case @returns {string | undefined} nothing: no command of this PC */
function commandName(file) {
  const system32 = path.join(process.env.SIM_PC ?? '', 'windows/System32')
  if (![system32, '.'].includes(path.dirname(file))) return
  const name = path
    .basename(file)
    .toLowerCase()
    .replace(/\.exe$/, '')
  const isThere = fs.existsSync(path.join(system32, path.basename(file)))
  return isThere && fs.existsSync(path.join(__dirname, 'commands', `${name}.cjs`))
    ? name
    : undefined
}

module.exports = { answerInProcess, attachCommands }

// Nothing of the simulation may be left running when whoever started it is gone, however it ended.
const fs = require('node:fs')
const { isRunning } = require('./pc-folder.cjs')

const LOOK_EVERY_MS = 200

/** @param {() => boolean} isOver */
function endWhen(isOver) {
  return setInterval(() => isOver() && process.exit(), LOOK_EVERY_MS)
}

/** For a command that hangs: its starter waits for it, or nobody does. It may be gone already. */
function endWithStarter() {
  const starter = process.ppid
  endWithPc()
  return endWhen(() => process.ppid !== starter)
}

/**
 * For a program that outlives its starter as it would on a real PC: it ends with the PC's folder or
 * with the test run or session that the PC belongs to (SIM_SESSION, a process id).
 */
function endWithPc() {
  const session = Number(process.env.SIM_SESSION) || process.ppid
  return endWhen(() => !fs.existsSync(process.env.SIM_PC ?? '') || !isRunning(session))
}

/** Streams for a child that starts the program again: whoever follows the program follows the next one too. */
function passedOn() {
  const starterPipe = Number(process.env.SIM_STARTER)
  return starterPipe ? ['ignore', 'inherit', 'inherit', starterPipe] : 'ignore'
}

module.exports = { endWhen, endWithPc, endWithStarter, passedOn }

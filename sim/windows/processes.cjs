const fs = require('node:fs')
const { isRunning } = require('./pc-folder.cjs')

/**
 * The processes that a command means. A stand-in program that was killed may still be entered.
 * @param {{ name: string, pid: number, live?: boolean }[]} processes
 * @param {string} [name] any letter case; all processes without it
 */
function findProcesses(processes, name) {
  return processes.filter(
    (one) =>
      (!one.live || runsOnThisPc(one.pid)) &&
      (!name || one.name.toLowerCase() === name.toLowerCase()),
  )
}

/**
 * Tells the programs of the simulated PC from those of the machine below it, which may have got the
 * id of one that has ended.
 * @param {number} pid
 */
function runsOnThisPc(pid) {
  if (!fs.existsSync('/proc/self/environ')) return isRunning(pid)
  try {
    const environment = fs.readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0')
    return environment.includes(`SIM_PC=${process.env.SIM_PC}`)
  } catch {
    return false
  }
}

module.exports = { findProcesses, runsOnThisPc }

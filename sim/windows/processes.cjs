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
  return canTell() ? runsOn(process.env.SIM_PC ?? '', pid) : isRunning(pid)
}

const canTell = () => fs.existsSync('/proc/self/environ')

/** @param {string} root @param {number} pid */
function runsOn(root, pid) {
  try {
    return fs.readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`SIM_PC=${root}`)
  } catch {
    return false
  }
}

/**
 * Ends all that runs on a simulated PC, as if it were switched off.
 * @param {string} root the PC's folder
 */
function switchOff(root) {
  const isMeant = (pid) => pid && pid !== process.pid && runsOn(root, pid)
  const running = () => (canTell() ? fs.readdirSync('/proc').map(Number).filter(isMeant) : [])
  for (let left = running(); left.length; left = running()) {
    for (const pid of left) {
      try {
        process.kill(pid, 'SIGKILL')
      } catch {
        // it has just ended
      }
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 5)
  }
}

module.exports = { findProcesses, runsOnThisPc, switchOff }

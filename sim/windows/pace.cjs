// Script hosts show in the list of processes while they run, and take as long as on a shop's PC when
// the PC's system.json says `"pace": "shop"`.
const { changeState, readState } = require('./pc-folder.cjs')
const { runsOnThisPc } = require('./processes.cjs')

/** So many run side by side before they slow each other down. */
const AT_FULL_SPEED = 2

/** Those that are answered within this process. */
const runningHere = new Set()

/**
 * @param {{ name: string, args: string[], paceMs: number, isProcess: boolean, windows: string,
 *   killed?: AbortSignal }} host
 * @returns {() => Promise<void>} waits until the host would have answered
 */
function keepPace({ name, args, paceMs, isProcess, windows, killed }) {
  const started = isProcess ? 0 : performance.now()
  const host = {}
  const leave = () => runningHere.delete(host)
  runningHere.add(host)
  killed?.addEventListener('abort', leave)
  const others = isProcess ? enter(windows, `${name}.exe`, args) : 0
  const slowdown = Math.max(1, (runningHere.size + others) / AT_FULL_SPEED)
  const isSlow = readState(windows, 'system').pace === 'shop'
  return async () => {
    const left = isSlow ? paceMs * slowdown - (performance.now() - started) : 0
    if (left > 0) await new Promise((resolve) => setTimeout(resolve, left))
    leave()
  }
}

/** Enters this process among those of the PC. @returns {number} how many script hosts run beside it */
function enter(windows, name, args) {
  let others = 0
  changeState(windows, 'processes', (all) => {
    // One that was killed could not take itself out.
    const alive = all.filter((one) => !one.isHost || runsOnThisPc(one.pid))
    others = alive.filter((one) => one.isHost).length
    return [...alive, { name, pid: process.pid, args, live: true, isHost: true }]
  })
  process.on('exit', () => {
    try {
      changeState(windows, 'processes', (all) => all.filter(({ pid }) => pid !== process.pid))
    } catch {
      // the PC is gone
    }
  })
  return others
}

module.exports = { keepPace }

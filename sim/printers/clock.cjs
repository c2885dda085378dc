// All processes of a PC share one time for its printers, also when the clock of one was wound on.
const wallClock = globalThis.clock?.wallClock ?? performance.now.bind(performance)

/**
 * @param {{ woundOn: number }} spooler remembers how far a test wound the PC's clock on
 * @returns {number}
 */
function printerTime(spooler) {
  const now = Date.now()
  if (!Date.isFake) return now + spooler.woundOn
  spooler.woundOn = Math.max(spooler.woundOn, now - performance.timeOrigin - wallClock())
  return now
}

module.exports = { printerTime }

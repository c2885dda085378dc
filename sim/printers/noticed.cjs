// A printer changes at once; each layer of Windows notices it in its own time, or never.
const { stateOf } = require('./states.cjs')

/**
 * @typedef {'status' | 'record' | 'spooler' | 'device'} Layer the spooler's status bits, the
 *   work-offline flag of Win32_Printer, that of the spooler, the device layer
 */

/** @param {Layer} layer @param {any} setup @param {string} state */
function concerns(layer, { connection }, state) {
  const { kind } = stateOf(state)
  if (layer === 'device') return kind === 'gone' || state === 'removed'
  // A printer that went away is marked as offline by its port: in the status where that is on the
  // network, else by the same flag as "use offline".
  const isOnNetwork = connection === 'tcp' || connection === 'wsd'
  if (kind === 'gone') return (layer === 'status') === isOnNetwork
  return kind === (layer === 'status' ? 'fault' : 'setting')
}

/** @param {Layer} layer @param {any} setup @param {string} state @param {boolean} ends */
function delayOf(layer, { delays }, state, ends) {
  if (layer === 'device') return delays.device
  const { kind } = stateOf(state)
  if (kind !== 'setting' || !ends) return delays[kind]
  return layer === 'spooler' ? delays.settingOffSpooler : delays.settingOff
}

/**
 * The state in which a layer takes the printer to be: "ready" unless it noticed something else.
 * @param {Layer} layer
 * @param {any} setup
 * @param {{ states: { state: string, at: number }[], jobs: { submittedAt: number }[] }} queue
 * @param {number} now
 */
function noticed(layer, setup, queue, now) {
  // Most ports ask the printer for its faults only while they send it something.
  const asked = setup.tellsWhenIdle ? 0 : (queue.jobs[0]?.submittedAt ?? Number.POSITIVE_INFINITY)
  let belief = 'ready'
  for (const { state, at } of queue.states) {
    const ends = !concerns(layer, setup, state)
    if (ends && belief === 'ready') continue
    const since = stateOf(state).kind === 'fault' ? Math.max(at, asked) : at
    const delay = delayOf(layer, setup, ends ? belief : state, ends)
    if (delay !== null && since + delay <= now) belief = ends ? 'ready' : state
  }
  return belief
}

module.exports = { noticed }

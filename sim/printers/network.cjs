// The shop's network as far as printers are on it: who answers, and on which ports.
const { createHash } = require('node:crypto')
const { stateOf } = require('./states.cjs')

const SMB = 445

/**
 * What a connection meets. "silent" ends in a time-out.
 * @typedef {'open' | 'refused' | 'silent' | 'unknown name' | 'no route' | 'no network'} Outcome
 */

/** @param {import('./spooler.cjs').Shop} shop @param {string} host */
const printersAt = ({ printers }, host) =>
  printers.filter(({ setup }) => setup.host?.toLowerCase() === host.toLowerCase())

/** Another PC answers though its printer is off; a printer answers as long as it is on. */
function isAway({ connection, state }) {
  if (connection === 'share') return state === 'host away'
  return stateOf(state).kind === 'gone' || state === 'removed'
}

const portsOf = ({ connection, ports, port }) =>
  ports ?? (connection === 'share' ? [SMB] : [Number(/:(\d+)$/.exec(port)?.[1] ?? 9100)])

/**
 * @param {import('./spooler.cjs').Shop} shop @param {string} host @param {number} port
 * @returns {Outcome}
 */
function meet(shop, host, port) {
  if (shop.faults.noNetwork) return 'no network'
  const found = printersAt(shop, host)
  if (found.length === 0) return /^[\d.]+$|:/.test(host) ? 'refused' : 'unknown name'
  const played = found.find(({ setup }) => setup.answers)
  if (played) return played.setup.answers
  if (found.some(({ setup }) => isAway(setup))) return 'silent'
  return found.some(({ setup }) => portsOf(setup).includes(port)) ? 'open' : 'refused'
}

/** @param {import('./spooler.cjs').Shop} shop @param {string} host */
function macAddress(shop, host) {
  const answers = printersAt(shop, host).every(({ setup }) => !setup.answers && !isAway(setup))
  if (shop.faults.noNetwork || !answers || printersAt(shop, host).length === 0) return undefined
  const digits = createHash('sha1').update(host.toLowerCase()).digest('hex').slice(0, 10)
  return `00${digits}`.toUpperCase().match(/../g)?.join('-')
}

/**
 * The same for a program that connects now. A printer takes one connection at a time: that of the spooler,
 * while it gets a job, also when the paper jams.
 * @param {import('./spooler.cjs').Shop} shop @param {string} host @param {number} port
 * @returns {Outcome}
 */
function connectTo(shop, host, port) {
  const outcome = meet(shop, host, port)
  const isBusy = printersAt(shop, host).some(
    ({ setup, queue }) =>
      setup.connection === 'tcp' && queue.jobs.some(({ isOut, printed }) => !isOut && printed > 0),
  )
  return outcome === 'open' && isBusy ? 'refused' : outcome
}

module.exports = { connectTo, macAddress, meet }

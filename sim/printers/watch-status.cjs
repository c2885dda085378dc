// A printer as printer-watch.exe reports it: by the spooler's own flags and by who answers on the network.
const { listJobs } = require('./jobs.cjs')
const { meet } = require('./network.cjs')
const { ATTRIBUTE, STATUS } = require('./states.cjs')
const { spoolerFlags } = require('./win32-printer.cjs')

const PORTS = [445, 9100]

/** @param {import('./spooler.cjs').Shop} shop @param {string} name */
function watchStatus(shop, name) {
  const printer = shop.find(name)
  if (!printer || shop.service !== 'running') return { name, state: 'unknown' }
  const { status, attributes, state } = spoolerFlags(printer, shop.now)
  const { host, port } = printer.setup
  return {
    name,
    ...verdict(status, attributes, state, host && !probeHost(shop, host).reachable),
    statusBits: status,
    attributes,
    jobs: listJobs(printer, shop.now).length,
    portName: port,
    serverName: printer.setup.isRemote ? `\\\\${host}` : '',
  }
}

function verdict(status, attributes, { detail }, isHostAway) {
  const found = (state, errorType, errorDetail = '', offlineKind = '') => ({
    state,
    errorType,
    errorDetail,
    offlineKind,
  })
  if (isHostAway) return found('offline', 'host_unreachable', '', 'host_unreachable')
  if (attributes & ATTRIBUTE.workOffline) return found('offline', 'offline', '', 'work_offline')
  if (status & STATUS.offline) return found('offline', 'offline')
  return detail ? found('error', 'hardware_error', detail) : found('normal', '')
}

/** @param {import('./spooler.cjs').Shop} shop @param {string} host */
function probeHost(shop, host) {
  const ports = PORTS.filter((port) => meet(shop, host, port) === 'open')
  return { host, reachable: ports.length > 0, ports }
}

module.exports = { probeHost, watchStatus }

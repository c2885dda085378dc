// What the TypeScript side uses of the simulated printers; types stand in print-system.d.cts.
const { attachPrinters } = require('./attach.cjs')
const { deviceIsGone } = require('./devices.cjs')
const { listJobs } = require('./jobs.cjs')
const { takeOut } = require('./paper.cjs')
const { printFile } = require('./printing-tool.cjs')
const { look } = require('./spooler.cjs')
const { stateOf } = require('./states.cjs')
const { watchStatus } = require('./watch-status.cjs')
const { win32Printer } = require('./win32-printer.cjs')

/** @param {string} root */
function shopPrinters(root) {
  const shop = look(root)
  const { now, all } = shop
  return all.map((printer) => ({
    ...printer.setup,
    jobs: listJobs(printer, now),
    windowsSays: win32Printer(printer, { now }),
    deviceIsGone: deviceIsGone(printer, now),
    helperSays: watchStatus(shop, printer.setup.name),
  }))
}

/** The printers that Windows lists for a program. @param {string} root */
function listedPrinters(root) {
  const { printers, service } = look(root)
  return service === 'running' ? printers.map(({ setup }) => setup) : []
}

module.exports = { attachPrinters, listedPrinters, printFile, shopPrinters, stateOf, takeOut }

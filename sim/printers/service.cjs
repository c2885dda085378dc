// Starting and stopping the spooler service.
const fs = require('node:fs')
const { layOut, spoolFile } = require('./paper.cjs')
const { change } = require('./spooler.cjs')

/**
 * @param {string} root @param {'running' | 'stopped'} wanted
 * @returns {boolean} false: the PC's faults say that it refuses
 */
function setService(root, wanted) {
  const { faults } = change(root, (shop) => {
    const { spooler, now, printers } = shop
    if (shop.faults.spoolerRefuses?.includes(wanted) || spooler.service.wanted === wanted) return
    spooler.service = { wanted, since: now }
    // Later jobs get the numbers of those that are gone.
    spooler.lastJob = 0
    for (const { setup, queue } of printers) {
      // A job without its spool file is gone when the service starts, and so is one that was still coming.
      queue.jobs = queue.jobs.filter(
        ({ id, feeder }) => !feeder && fs.existsSync(spoolFile(root, id)),
      )
      // The PC that shares it goes on.
      if (setup.isRemote) continue
      for (const job of queue.jobs) {
        if (job.isOut || job.printed === 0) continue
        // It prints from its first page again; what came out already stays in the tray.
        if (job.printed >= 1) layOut(root, setup, job, now)
        job.printed = 0
      }
    }
  })
  return !faults.spoolerRefuses?.includes(wanted)
}

module.exports = { setService }

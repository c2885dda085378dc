// The job list of a printer, as the spooler gives it to all that ask.
const { noticed } = require('./noticed.cjs')
const { isListed } = require('./progress.cjs')
const { canPrint, stateOf } = require('./states.cjs')

/** What a job can be, in the order in which Windows writes it. */
const JOB = {
  Error: 0x2,
  Deleting: 0x4,
  Spooling: 0x8,
  Printing: 0x10,
  PaperOut: 0x40,
  Printed: 0x80,
  Complete: 0x1000,
  Retained: 0x2000,
}

/** @param {any} job */
function conditions(job, { setup, queue }, now) {
  // "Complete" says that the printer has it all.
  if (job.isOut) return [setup.jobFault === 'stays as sent' ? 'Complete' : 'Printed', 'Retained']
  const isFirst = job === queue.jobs.find(({ isOut }) => !isOut)
  const { kind } = stateOf(setup.state)
  const known = noticed('status', setup, queue, now)
  // The spooler sends nothing to a printer that it takes to be offline.
  const isOffline = noticed('spooler', setup, queue, now) !== 'ready'
  const waits =
    kind === 'setting' ||
    (isOffline && !canPrint(setup) && job.printed === 0) ||
    (queue.isPaused && !job.hasTurn)
  const isSent = isFirst && !waits
  // A port that gets no answer fails the job; a fault is known only if the driver tells it.
  const fails = !canPrint(setup) && (kind === 'fault' ? known !== 'ready' : true)
  return [
    isSent && fails && known !== 'out of paper' && 'Error',
    job.deleting !== undefined && 'Deleting',
    job.feeder && 'Spooling',
    isSent && 'Printing',
    isSent && fails && known === 'out of paper' && 'PaperOut',
  ].filter(Boolean)
}

/**
 * Windows cannot see paper: it counts a page as printed once it begins to send it. So the count is ahead of the
 * tray, and stands at the next page while the printer takes no more.
 */
const pagesSent = (job, words) =>
  Math.min(job.pages, Math.floor(job.printed) + (words.includes('Printing') ? 1 : 0))

/** @param {{ setup: any, queue: any }} printer @param {number} now */
function listJobs(printer, now) {
  const { setup, queue } = printer
  return queue.jobs
    .filter((job) => isListed(job, now))
    .map((job, at) => {
      const words = conditions(job, printer, now)
      return {
        Id: job.id,
        PrinterName: setup.name,
        DocumentName: job.document,
        JobStatus: words.join(', ') || 'Normal',
        JobStatusBits: words.reduce((bits, word) => bits | JOB[word], 0),
        PagesPrinted: setup.countsPages ? pagesSent(job, words) : 0,
        TotalPages: setup.countsPages ? job.pages : 0,
        // It grows while the viewer hands over its pages.
        Size: Math.round((job.size * job.pages) / job.settings.pageNumbers.length),
        SubmittedTime: new Date(job.submittedAt),
        UserName: 'shop',
        ComputerName: '',
        Datatype: 'NT EMF 1.008',
        Position: at + 1,
        Priority: 1,
        JobTime: 0,
      }
    })
}

module.exports = { listJobs }

// What becomes of the jobs of one printer while time passes. Nobody has to watch: the state of any
// moment follows from the last one that was written down.
const { isRunning } = require('../windows/pc-folder.cjs')
const { canPrint, stateOf } = require('./states.cjs')

/** How long a job that comes back is away, and then listed again. */
const AWAY_MS = 1000

/**
 * Brings a queue up to the present and tells what happened meanwhile.
 * @param {any} queue
 * @param {any} setup
 * @param {{ now: number, works: boolean }} moment `works`: the spooler service runs
 * @param {(event: 'changed' | 'out', job?: any, at?: number) => void} happened "out": its pages lie
 *   in the tray since then
 */
function advance(queue, setup, { now, works }, happened) {
  const before = queue.states.at(-1)?.state
  let time = Math.max(0, now - queue.at)
  queue.at = now
  // The time until now went by in the old state.
  const prints = works && canPrint({ ...setup, state: before ?? 'ready' })
  const { isPaused = false } = queue
  if (before !== setup.state) {
    stateOf(setup.state)
    queue.states = [...queue.states, { state: setup.state, at: now }].slice(-20)
    happened('changed')
  }
  if (isPaused !== isQueuePaused(setup)) {
    queue.isPaused = !isPaused
    happened('changed')
  }

  for (const job of [...queue.jobs]) {
    if (job.feeder && !isRunning(job.feeder)) {
      // Its program was ended: what the spooler has of the job is the job.
      job.feeder = null
      happened('changed')
    }
    const isHeld = works && job.printed > 0 && holdsItsJob(setup)
    const patience = isHeld ? (setup.delays.deletion ?? Number.POSITIVE_INFINITY) : 0
    if (job.backUntil <= now || job.deleting + patience <= now) leave(job)
  }
  for (const job of queue.jobs.filter(({ isOut, deleting }) => !isOut && deleting === undefined)) {
    // Whoever pauses the queue does not stop the job that has its turn.
    if (isPaused && !job.hasTurn) break
    job.hasTurn = works
    if (!prints) break
    time = print(job, setup, time)
    if (job.feeder || job.printed < job.pages) break
    finish(job, now - time)
  }

  function finish(job, at) {
    job.isOut = true
    if (job.pages > 0) happened('out', job, at)
    if (setup.jobFault === 'comes back') job.backUntil = at + 2 * AWAY_MS
    else if (!setup.jobFault?.startsWith('stays')) leave(job)
  }

  function leave(job) {
    queue.jobs = queue.jobs.filter((other) => other !== job)
    if (!job.isOut && job.printed >= 1) happened('out', job, now)
    happened('changed')
  }
}

/** Windows cannot take back a job while a printer that does not answer has half of it. */
const holdsItsJob = (setup) => !canPrint(setup) && stateOf(setup.state).kind !== 'setting'

const isQueuePaused = ({ windowsQueue }) => windowsQueue === 'paused'

/** Prints what the spooler has of the job, and gives the time that is left. */
function print(job, { pageMs }, time) {
  const pace = pageMs * job.settings.copies
  const needed = (job.pages - job.printed) * pace
  if (needed <= time) {
    job.printed = job.pages
    return time - needed
  }
  job.printed += time / pace
  return 0
}

/** A job that comes back is away for a while. */
const isListed = ({ backUntil }, now) =>
  !backUntil || (now >= backUntil - AWAY_MS && now < backUntil)

module.exports = { advance, isListed }

// The PDF viewer that prints: it hands the pages of a file to the spooler and ends.
const fs = require('node:fs')
const path = require('node:path')
const { readOptions } = require('../windows/options.cjs')
const { pageSizes } = require('./page-sizes.cjs')
const { spoolFile } = require('./paper.cjs')
const { readSettings } = require('./print-settings.cjs')
const { percentLost } = require('./sheets.cjs')
const { change, look, thisRoot } = require('./spooler.cjs')

/** How often it tells the spooler how far it is. */
const TELL_EVERY_MS = 100

// On the clock of whoever asks: a test may have taken it over.
const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms))

/**
 * Does what the viewer does with these arguments. It never ends where the real one waits for a person.
 * @param {string[]} args
 * @param {string} [root]
 * @param {AbortSignal} [killed] ends it in the middle of its work, as the end of its process would
 * @returns {Promise<{ exitCode: number, stderr?: string }>} the real one fails without a word
 */
async function printFile(args, root = thisRoot(), killed) {
  const file = args.at(-1) ?? ''
  const options = readOptions(args.slice(0, -1), {
    values: ['-print-to', '-print-settings'],
    flags: ['-silent', '-exit-when-done'],
  })
  const { find, service } = look(root)
  const setup = find(options['-print-to'])?.setup
  if (service !== 'running') return fails('the spooler does not run')
  if (!setup) return fails(`no printer ${options['-print-to']}`)
  const pages = await pageSizes(file)
  if (!pages.length) return fails(`${file} cannot be opened`)
  // This port asks in a window for the name of a file.
  if (/^PORTPROMPT:/i.test(setup.port)) return new Promise(() => {})
  const settings = readSettings(options['-print-settings'] ?? '', setup, pages)
  if (settings.pageNumbers.length === 0) return fails('no such page')
  if (setup.jobFault === 'vanishes') return { exitCode: 0 }

  const lost = settings.pageNumbers.map((page) => percentLost(settings.paper, pages[page - 1]))
  const id = enter(root, setup.name, file, { ...settings, ...(lost.some(Boolean) && { lost }) })
  return (await feed(root, setup, id, settings.pageNumbers.length, killed))
    ? { exitCode: 0 }
    : fails('the job was deleted')
}

const fails = (reason) => ({ exitCode: 1, stderr: `${reason}\n` })

/** Opens a job for the file in the printer's queue and gives its id. */
function enter(root, printer, file, settings) {
  const { spooler } = change(root, ({ spooler, all }) => {
    const isTaken = (id) => all.some(({ queue }) => queue.jobs.some((job) => job.id === id))
    do spooler.lastJob += 1
    while (isTaken(spooler.lastJob))
  })
  const id = spooler.lastJob
  const spooled = spoolFile(root, id)
  fs.mkdirSync(path.dirname(spooled), { recursive: true })
  // The others need not wait while a large file is copied.
  fs.copyFileSync(file, spooled)
  const { size } = fs.statSync(file)
  change(root, ({ find, now }) => {
    const job = { id, document: file, size, submittedAt: now, settings, pages: 0, printed: 0 }
    const queue = find(printer)?.queue
    queue?.jobs.push({ ...job, feeder: process.pid })
    if (queue) queue.jobsSoFar = (queue.jobsSoFar ?? 0) + 1
  })
  return id
}

/** Hands over page after page. @returns {Promise<boolean>} false: the job is no longer there */
async function feed(root, { name, spoolMs }, id, pages, killed) {
  const started = performance.now()
  for (let fed = 0; fed < pages; ) {
    if (spoolMs) await wait(Math.min(TELL_EVERY_MS, (pages - fed) * spoolMs))
    if (!killed?.aborted) {
      fed = spoolMs ? Math.min(pages, Math.ceil((performance.now() - started) / spoolMs)) : pages
    }
    const isFeeding = fed < pages && !killed?.aborted
    let isThere = false
    change(root, ({ find }) => {
      const job = find(name)?.queue.jobs.find((one) => one.id === id)
      isThere = Boolean(job) && job.deleting === undefined
      if (job) Object.assign(job, { pages: fed, feeder: isFeeding ? process.pid : null })
    })
    if (!isThere || killed?.aborted) return false
  }
  return true
}

module.exports = { printFile }

// The paper: one folder a printer, with one file a job exactly as the printing tool was given it, and
// beside it what it was told and what came out.
const fs = require('node:fs')
const path = require('node:path')
const { readState, writeState } = require('../windows/pc-folder.cjs')

const fileName = (text) => text.replace(/[\\/:*?"<>|]+/g, '-').replace(/^-/, '')

/** @param {string} root @param {string} printer */
const trayOf = (root, printer) => path.join(root, 'paper', fileName(printer))

/** Where the spooler keeps what it has not printed yet. @param {string} root @param {number} id */
const spoolFile = (root, id) =>
  path.join(root, 'windows/System32/spool/PRINTERS', `${String(id).padStart(5, '0')}.SPL`)

/** Puts the pages of a job into the tray. @param {string} root @param {any} setup @param {any} job */
function layOut(root, setup, { id, document, printed, settings, submittedAt }, at) {
  const spooled = spoolFile(root, id)
  // Whoever empties the spool folder takes its jobs away.
  if (!fs.existsSync(spooled)) return
  const tray = trayOf(root, setup.name)
  fs.mkdirSync(tray, { recursive: true })
  const runs = fs.readdirSync(tray).filter((name) => name.startsWith(`${id} `)).length / 2
  const { name: title, ext } = path.parse(document)
  const name = `${id} ${fileName(title).slice(0, 80)}${runs ? ` (${runs + 1})` : ''}`
  // A second name costs nothing, however large the file is.
  fs.linkSync(spooled, path.join(tray, name + ext))
  const sheet = {
    id,
    document,
    printer: setup.name,
    pagesOut: Math.floor(printed),
    ...settings,
    submittedAt: new Date(submittedAt).toISOString(),
    printedAt: new Date(at).toISOString(),
  }
  writeState(tray, name, sheet)
}

/** What lies in the tray, the first job first. @param {string} root @param {string} printer */
function takeOut(root, printer) {
  const tray = trayOf(root, printer)
  if (!fs.existsSync(tray)) return []
  return fs
    .readdirSync(tray)
    .filter((name) => name.endsWith('.json'))
    .map((name) => path.basename(name, '.json'))
    .map((name) => {
      const job = readState(tray, name)
      return { ...job, file: path.join(tray, name + path.extname(job.document)) }
    })
    .sort((one, other) => one.printedAt.localeCompare(other.printedAt) || one.id - other.id)
}

module.exports = { layOut, spoolFile, takeOut }

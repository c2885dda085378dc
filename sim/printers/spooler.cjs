// The print spooler of a simulated PC: the service and one queue a printer, in spooler.json.
const fs = require('node:fs')
const path = require('node:path')
const { changeState, readState } = require('../windows/pc-folder.cjs')
const { printerTime } = require('./clock.cjs')
const { layOut, spoolFile } = require('./paper.cjs')
const { advance } = require('./progress.cjs')
const { fullSetup, isNamed } = require('./setup.cjs')

/** How long the service is on its way between its two states. */
const SERVICE_MS = 800

/** The folder of the PC that this process runs on. */
function thisRoot() {
  if (process.env.SIM_PC) return process.env.SIM_PC
  throw new Error('SIM_PC is not set: it names the folder of the simulated shop PC')
}

const windowsOf = (root) => path.join(root, 'windows')
const printingFaults = (root = thisRoot()) => readState(windowsOf(root), 'printing-faults')

/**
 * @typedef {{
 *   now: number, service: ReturnType<typeof serviceState>, faults: any, spooler: any,
 *   all: { setup: any, queue: any }[], printers: { setup: any, queue: any }[],
 *   find: (name: string) => { setup: any, queue: any } | undefined,
 * }} Shop the shop at this moment; `printers` and `find` know those that Windows lists
 */

/** @returns {Shop} */
function look(root = thisRoot()) {
  const spooler = readState(windowsOf(root), 'spooler')
  const { woundOn } = spooler
  let isNews = false
  const shop = present(root, spooler, () => {
    isNews = true
  })
  // What happened is written down once, by whoever notices it first.
  return isNews || spooler.woundOn > woundOn + SERVICE_MS ? change(root, () => {}) : shop
}

/**
 * Does something to the spooler while no other process does.
 * @param {string} root
 * @param {(shop: Shop) => void} act
 * @returns {Shop}
 */
function change(root, act) {
  let shop
  changeState(windowsOf(root), 'spooler', (spooler) => {
    const happened = (event, setup, job, at) => {
      if (event === 'out') layOut(root, setup, job, at)
    }
    const before = jobIds(spooler)
    act(present(root, spooler, happened))
    shop = present(root, spooler, happened)
    const after = jobIds(spooler)
    for (const id of before)
      if (!after.includes(id)) fs.rmSync(spoolFile(root, id), { force: true })
  })
  return shop
}

const jobIds = ({ queues }) => Object.values(queues).flatMap(({ jobs }) => jobs.map(({ id }) => id))

/** Brings every queue up to the present. */
function present(root, spooler, happened) {
  const now = printerTime(spooler)
  const service = serviceState(spooler.service, now)
  const setups = readState(windowsOf(root), 'printers').map(fullSetup)
  const printers = setups.map((setup) => {
    spooler.queues[setup.name] ??= { at: now, states: [], jobs: [] }
    const queue = spooler.queues[setup.name]
    // Another PC's print service goes on without this one.
    const works = setup.isRemote || service === 'running'
    advance(queue, setup, { now, works }, (event, job, at) => happened(event, setup, job, at))
    return { setup, queue }
  })
  const listed = printers.filter(({ setup }) => setup.state !== 'uninstalled')
  return {
    now,
    service,
    spooler,
    faults: printingFaults(root),
    all: printers,
    printers: listed,
    find: (name) => listed.find(({ setup }) => isNamed(name)(setup)),
  }
}

/** @returns {'running' | 'stopped' | 'start pending' | 'stop pending'} */
function serviceState({ wanted, since }, now) {
  if (now >= since + SERVICE_MS) return wanted
  return wanted === 'running' ? 'start pending' : 'stop pending'
}

module.exports = { change, look, printingFaults, thisRoot }

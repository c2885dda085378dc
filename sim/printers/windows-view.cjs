// What Windows says about the printers at this moment. The simulated commands answer from here and
// nowhere else. The PC is the one that SIM_PC names.
const path = require('node:path')
const { readState } = require('../windows/pc-folder.cjs')
const { pnpNodes } = require('./devices.cjs')
const { listJobs } = require('./jobs.cjs')
const { macAddress } = require('./network.cjs')
const { setService } = require('./service.cjs')
const { change, look, thisRoot } = require('./spooler.cjs')
const { win32Printer } = require('./win32-printer.cjs')

const WINDOWS_KEY = 'HKEY_CURRENT_USER\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Windows'

/**
 * The instances of Win32_Printer with all their usual fields. With the spooler stopped a query of this
 * class ends with "Generic failure": ask spooler() first. The list is empty then.
 * @returns {Record<string, any>[]}
 */
function win32Printers() {
  const { now, printers, service } = look()
  if (service !== 'running') return []
  const windows = path.join(thisRoot(), 'windows')
  const { hostname } = readState(windows, 'system')
  const device = readState(windows, 'registry')[WINDOWS_KEY]?.Device?.data ?? ''
  const defaultPrinter = device.split(',').slice(0, -2).join(',')
  return printers.map((printer) => win32Printer(printer, { now, hostname, defaultPrinter }))
}

/**
 * The device nodes, also those of devices that are gone (Present false): classes Printer (the device
 * itself) and PrintQueue (one for each printer). Win32_PnPEntity lists the present ones only.
 * @returns {{ FriendlyName: string, Name: string, Status: string, Problem: number,
 *   ConfigManagerErrorCode: number, Class: string, PNPClass: string, InstanceId: string,
 *   DeviceID: string, Present: boolean }[]}
 */
function pnpDevices() {
  return pnpNodes(look())
}

/**
 * The jobs of a printer as Get-PrintJob gives them; names count in any letter case. JobStatus is the
 * text of a table ("Error, Printing"); ConvertTo-Json writes the number JobStatusBits in its place.
 * @param {string} printerName
 * @returns {Record<string, any>[] | undefined} undefined: no such printer
 */
function printJobs(printerName) {
  const { now, find } = look()
  const printer = find(printerName)
  return printer && listJobs(printer, now)
}

/**
 * @param {string} printerName @param {number} id
 * @returns {boolean} false: no such job
 */
function removePrintJob(printerName, id) {
  let isFound = false
  change(thisRoot(), ({ find, now }) => {
    const job = find(printerName)?.queue.jobs.find((one) => one.id === Number(id))
    if (!job) return
    isFound = true
    job.deleting ??= now
  })
  return isFound
}

/** @returns {'running' | 'stopped' | 'start pending' | 'stop pending'} */
function spooler() {
  return look().service
}

/**
 * Tells the spooler service to start or stop. It takes its time: see spooler().
 * @param {'running' | 'stopped'} wanted
 * @returns {boolean} false: it refuses
 */
function setSpooler(wanted) {
  return setService(thisRoot(), wanted)
}

/**
 * The MAC address that a host of the shop's network gives to nbtstat.
 * @param {string} host name or address
 * @returns {string | undefined} undefined: it does not answer
 */
function macAddressOf(host) {
  return macAddress(look(), host)
}

module.exports = {
  macAddressOf,
  pnpDevices,
  printJobs,
  removePrintJob,
  setSpooler,
  spooler,
  win32Printers,
}

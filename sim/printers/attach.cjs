// Connects a process of the simulated PC with its printers: the native job list and the network.
const Module = require('node:module')
const path = require('node:path')
const { leadConnections } = require('./connections.cjs')
const { look } = require('./spooler.cjs')

const JOB_LIST = /^printer-jobs\b/

function attachPrinters() {
  leadConnections()
  const { _load: load } = Module
  Module._load = function (name, ...rest) {
    if (!JOB_LIST.test(path.basename(name))) return load.call(this, name, ...rest)
    if (look().faults.jobList !== 'missing') return require('./job-list.cjs')
    throw Object.assign(new Error(`Cannot find module '${name}'`), { code: 'MODULE_NOT_FOUND' })
  }
}

module.exports = { attachPrinters }

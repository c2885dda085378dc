// Stands for the printer-watch helper: notes the commands that it gets, one a line, and reports
// nothing yet.
const readline = require('node:readline')
const { startProgram } = require('../program.cjs')

const { note } = startProgram('printer-watch.exe')
readline
  .createInterface({ input: process.stdin })
  .on('line', (line) => note({ received: line }))
  .on('close', () => process.exit())

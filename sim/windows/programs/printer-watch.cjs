// Stands for the printer-watch helper: told which printers to watch, it reports their state, one JSON
// object a line. What can be wrong with it stands in printing-faults.json.
const readline = require('node:readline')
const { watchPrinters } = require('../../printers/watch.cjs')
const { startProgram } = require('../program.cjs')

const { note } = startProgram('printer-watch.exe')
const watch = watchPrinters()
const input = readline.createInterface({ input: process.stdin })
input.on('line', (line) => {
  note({ received: line })
  watch.take(line)
})
input.on('close', watch.end)
// It may be told to end this way too.
process.removeAllListeners('SIGTERM').on('SIGTERM', watch.end)

// What the stand-ins for the helper programs share: they can be found, looked at and ended.
const path = require('node:path')
const { endWithPc } = require('./lifetime.cjs')
const { appendToLog, changeState } = require('./pc-folder.cjs')

/** Enters the program in the PC's log and among its processes until it ends. */
function startProgram(name) {
  const root = process.env.SIM_PC ?? ''
  const windows = path.join(root, 'windows')
  const args = process.argv.slice(2)
  const note = (entry) =>
    appendToLog(path.join(root, 'log'), 'commands', { program: name, ...entry })

  changeState(windows, 'processes', (all) => [...all, { name, pid: process.pid, args, live: true }])
  note({ args, pid: process.pid })
  process.on('exit', () => {
    try {
      changeState(windows, 'processes', (all) => all.filter(({ pid }) => pid !== process.pid))
      note({ ended: true, pid: process.pid })
    } catch {
      // the PC is gone
    }
  })
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit())
  endWithPc()
  return { args, note }
}

module.exports = { startProgram }

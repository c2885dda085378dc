// A program that was killed cannot take its trace along: by this the watchdog knows it from one that
// has ended by itself.
const fs = require('node:fs')
const path = require('node:path')
const { runsOnThisPc } = require('./processes.cjs')

const folder = () => path.join(process.env.SIM_PC ?? '', 'windows/running')

function leaveTrace() {
  const trace = path.join(folder(), `${process.pid}`)
  fs.mkdirSync(folder(), { recursive: true })
  // What an earlier run left is no news any more.
  wasKilled()
  fs.writeFileSync(trace, '')
  process.on('exit', () => fs.rmSync(trace, { force: true }))
}

/** Tells whether a program was killed since the last question. */
function wasKilled() {
  const traces = fs.existsSync(folder()) ? fs.readdirSync(folder()) : []
  const killed = traces.filter((pid) => !runsOnThisPc(Number(pid)))
  for (const pid of killed) fs.rmSync(path.join(folder(), pid), { force: true })
  return killed.length > 0
}

module.exports = { leaveTrace, wasKilled }

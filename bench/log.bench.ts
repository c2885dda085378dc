import fs from 'node:fs'
import path from 'node:path'
import { monitorEventLoopDelay, performance } from 'node:perf_hooks'
import { app } from 'electron'
import { getLocalLogger, LOG_ACTIONS } from '../src/modules/base/local-logger'

const LINES = 10_000
export async function benchLog(): Promise<string[]> {
  return [await benchBurst(), await benchSearch()]
}

/** What a burst of log lines costs those who write them, beside one bare append of the same bytes. */
async function benchBurst() {
  const logger = getLocalLogger()
  const start = performance.now()
  for (let line = 0; line < LINES; line++) {
    logger.info(LOG_ACTIONS.GATE_PROBE, { message: `printer Front, sample ${line}` })
  }
  const callers = performance.now() - start
  await logger.flush()
  const text = Buffer.alloc(logger.getDiskUsage(), 'x')
  const bare = performance.now()
  await fs.promises.appendFile(path.join(logsFolder(), 'bare'), text)
  return (
    `${LINES} log lines hold up their callers for ${callers.toFixed(0)} ms in all; ` +
    `one bare append ${(performance.now() - bare).toFixed(1)} ms`
  )
}

/** The longest that a search keeps the program from its other work, when all of the log is one day's. */
async function benchSearch() {
  const time = Date.now()
  const entry = (line: number) => ({
    ts: new Date(time + line).toISOString(),
    ...{ terminal_id: 'T', device_id: 'D', level: 'warn', action: LOG_ACTIONS.GATE_PROBE },
    message: `打印机 Front, sample ${line}`,
  })
  const lines = Array.from({ length: 300_000 }, (_, line) => `${JSON.stringify(entry(line))}\n`)
  const today = fs.readdirSync(logsFolder()).filter((name) => name.endsWith('.log'))
  fs.appendFileSync(path.join(logsFolder(), `${today[0]}`), lines.join(''))
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  const start = performance.now()
  const { total } = await getLocalLogger().query({ keyword: 'Sample' })
  const took = performance.now() - start
  delays.disable()
  return (
    `a search through ${total} log lines takes ${took.toFixed(0)} ms ` +
    `and holds up the program for ${(delays.max / 1e6).toFixed(0)} ms at most`
  )
}

const logsFolder = () => path.join(app.getPath('userData'), 'logs')

import fs from 'node:fs'
import path from 'node:path'
import { performance } from 'node:perf_hooks'
import { app } from 'electron'
import { getLocalLogger, LOG_ACTIONS } from '../src/modules/local-logger'

const LINES = 10_000

/** What a burst of log lines costs those who write them, beside one bare append of the same bytes. */
export async function benchLog(): Promise<string[]> {
  const logger = getLocalLogger()
  const folder = path.join(app.getPath('userData'), 'logs')
  const start = performance.now()
  for (let line = 0; line < LINES; line++) {
    logger.info(LOG_ACTIONS.GATE_PROBE, { message: `printer Front, sample ${line}` })
  }
  const callers = performance.now() - start
  await logger.flush()
  const text = Buffer.alloc(logger.getDiskUsage(), 'x')
  const bare = performance.now()
  await fs.promises.appendFile(path.join(folder, 'bare'), text)
  return [
    `${LINES} log lines hold up their callers for ${callers.toFixed(0)} ms in all; ` +
      `one bare append ${(performance.now() - bare).toFixed(1)} ms`,
  ]
}

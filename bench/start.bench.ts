import { performance } from 'node:perf_hooks'
import { launchBrowser } from '../sim/desktop/bare-browser'
import { launchTerminal } from '../sim/desktop/launch'
import { followDesktopLog } from '../sim/desktop/log-follower'
import { createPc, removePc } from '../sim/pc'

const STARTS = 11

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0

/** A command of Windows answers in less time than a process takes to start here. */
const env = { SIM_COMMANDS: 'in-process' }

/** From the start of the program to its painted window. */
async function startProgram(): Promise<number> {
  const pc = createPc()
  const start = performance.now()
  const { process: program, orders } = launchTerminal(pc, { output: 'pipe', env })
  program.stdout?.resume()
  const log = await new Promise<{ close(): void; time: number }>((resolve) => {
    const following = followDesktopLog(pc, ({ event }) => {
      if (event === 'window-painted') resolve({ ...following, time: performance.now() - start })
    })
  })
  const ended = new Promise((resolve) => program.once('close', resolve))
  orders.end()
  await ended
  log.close()
  removePc(pc)
  return log.time
}

/** From the start of a browser to a painted page that does nothing. */
async function startBarePage(): Promise<number> {
  const start = performance.now()
  const browser = await launchBrowser()
  const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
  await page.setContent('<h1>paint</h1>')
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)))
  const time = performance.now() - start
  await browser.close()
  return time
}

export async function benchStart(): Promise<string[]> {
  const program: number[] = []
  const bare: number[] = []
  for (let run = 0; run < STARTS; run++) {
    program.push(await startProgram())
    bare.push(await startBarePage())
  }
  return [
    `start to painted window: ${median(program).toFixed(0)} ms in the median of ${STARTS}; ` +
      `a bare page of that size ${median(bare).toFixed(0)} ms`,
  ]
}

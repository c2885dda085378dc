import fs from 'node:fs'
import path from 'node:path'
import { type App, powerMonitor } from 'electron'
import { attempt } from '../attempt'
import { saveOrdersAtOnce } from './last-save'

const HANG_CHECK_INTERVAL = 5000
const HANG_LAG_THRESHOLD = 10_000
const HANG_CONSECUTIVE_LIMIT = 3
const HANG_RELAUNCH_COOLDOWN = 5 * 60_000

/**
 * Starts the program anew when its event loop is stuck again and again. The watch is a timer on that
 * same loop: how late it comes is how long the loop was blocked.
 */
export function startHangWatchdog(app: Pick<App, 'getPath' | 'relaunch' | 'exit'>) {
  const relaunchFile = path.join(app.getPath('userData'), '.hang_relaunch')
  let expectedTick = 0
  let lateTicks = 0

  const expectNextTick = () => {
    expectedTick = Date.now() + HANG_CHECK_INTERVAL
  }
  const reset = () => {
    expectNextTick()
    lateTicks = 0
  }

  const relaunch = () => {
    const now = Date.now()
    if (now - readTime(relaunchFile) < HANG_RELAUNCH_COOLDOWN) {
      console.error('[HangWatchdog] hung again so soon: no relaunch')
      return
    }
    try {
      fs.writeFileSync(relaunchFile, `${now}`)
    } catch (error) {
      console.error('[HangWatchdog] relaunch not recorded:', (error as Error).message)
    }
    console.error('[HangWatchdog] the program hangs: relaunch')
    // When this fails, the external watchdog still starts the program again.
    void attempt('HangWatchdog', 'the relaunch', () => app.relaunch())
    // What Windows has got in the meantime is not on disk yet, and must not be printed again.
    void attempt('HangWatchdog', 'the last save', saveOrdersAtOnce)
    app.exit(0)
  }

  const tick = () => {
    const lag = Date.now() - expectedTick
    if (lag > HANG_LAG_THRESHOLD) {
      lateTicks++
      console.error(`[HangWatchdog] ${lag} ms late, ${lateTicks} of ${HANG_CONSECUTIVE_LIMIT}`)
    } else {
      lateTicks = 0
    }
    if (lateTicks >= HANG_CONSECUTIVE_LIMIT) relaunch()
    expectNextTick()
  }

  reset()
  resetAfterSleep(reset)
  setInterval(tick, HANG_CHECK_INTERVAL)
}

/** The time that the computer sleeps is no hang. */
function resetAfterSleep(reset: () => void) {
  const onPowerEvent = () => {
    console.log('[HangWatchdog] the computer sleeps or wakes: counting anew')
    reset()
  }
  try {
    powerMonitor.on('suspend', onPowerEvent)
    powerMonitor.on('resume', onPowerEvent)
  } catch (error) {
    console.warn('[HangWatchdog] no power events:', (error as Error).message)
  }
}

function readTime(file: string) {
  try {
    return Number.parseInt(fs.readFileSync(file, 'utf8').trim(), 10) || 0
  } catch {
    return 0
  }
}

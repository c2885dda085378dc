import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { isOlder } from '../../shared/recent'
import { CRASH_MAX_RESTARTS, CRASH_WINDOW_MS } from '../shell-constants'

/** How the last run ended; the next start and the external watchdog read it. */
export type ExitReason = 'normal' | 'update' | 'crash' | 'crash_limit'

/** The run state that every way out of the program looks at. `forceQuit` is never set back. */
export const flags = { forceQuit: false }

export const getExitFlagPath = () => path.join(app.getPath('userData'), 'exit-flag.json')

export const getHideOnStartupPath = () => path.join(app.getPath('userData'), 'hide-on-startup')

export function writeExitFlag(reason: ExitReason) {
  try {
    const flag = { reason, timestamp: Date.now(), pid: process.pid }
    fs.writeFileSync(getExitFlagPath(), JSON.stringify(flag))
  } catch (error) {
    console.warn('[ExitFlag] not written:', (error as Error).message)
  }
}

export function writeHideOnStartup() {
  try {
    fs.writeFileSync(getHideOnStartupPath(), '1')
  } catch (error) {
    console.warn('[HideOnStartup] not written:', (error as Error).message)
  }
}

export function removeHideOnStartup() {
  try {
    fs.rmSync(getHideOnStartupPath(), { force: true })
  } catch (error) {
    console.warn('[HideOnStartup] not removed:', (error as Error).message)
  }
}

export function hasHideOnStartup(): boolean {
  try {
    return fs.existsSync(getHideOnStartupPath())
  } catch {
    return false
  }
}

let recoveries = 0
let windowStart = Date.now()

/** Whether one more automatic recovery is allowed; an allowed one is counted. */
export function shouldAutoRestart(): boolean {
  if (isOlder(windowStart, CRASH_WINDOW_MS)) {
    recoveries = 0
    windowStart = Date.now()
  }
  if (recoveries >= CRASH_MAX_RESTARTS) {
    console.error(`[AutoRestart] refused: ${recoveries} recoveries within the last minutes`)
    return false
  }
  recoveries++
  console.log(`[AutoRestart] recovery ${recoveries} of ${CRASH_MAX_RESTARTS}`)
  return true
}

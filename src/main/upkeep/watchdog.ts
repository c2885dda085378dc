import type { ChildProcess } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { runCommand, runCommandSync, startDetached } from '../../modules/base/windows-command'
import { APPLICATION_ROOT } from '../../shared/packaged-files'

/** `watchdog.exe` starts this program again when it died; `watchdog-stop` tells it to let go. */
const PROGRAM = 'watchdog.exe'
const COMMAND_TIME_LIMIT = 5000
const END_DELAY = 2000
const END_ALL = [
  'taskkill',
  ['/f', '/im', PROGRAM],
  { timeLimit: COMMAND_TIME_LIMIT },
] satisfies Parameters<typeof runCommand>

let watchdog: ChildProcess | null = null
let watchdogStartedByMe = false
let isStopping = false

const getStopFile = () => path.join(app.getPath('userData'), 'watchdog-stop')

export const getWatchdogPath = () =>
  app.isPackaged
    ? path.join(process.resourcesPath, 'watchdog', PROGRAM)
    : path.join(APPLICATION_ROOT, 'build/watchdog', PROGRAM)

export function startWatchdog() {
  isStopping = false
  try {
    const program = getWatchdogPath()
    if (!fs.existsSync(program)) {
      console.warn('[Watchdog] missing:', program)
      return
    }
    removeStopFile()
    console.log('[Watchdog]', program, app.getPath('exe'), app.getPath('userData'))
    void checkAndKillOldWatchdog().then(() => spawnWatchdogProcess(program))
  } catch (error) {
    console.error('[Watchdog] not started:', (error as Error).message)
    watchdog = null
  }
}

/** Only who started the watchdog may stop it: a refused second instance must leave it alone. */
export function stopWatchdog() {
  isStopping = true
  if (!watchdogStartedByMe) {
    console.log('[Watchdog] not started here: left alone')
    return
  }
  try {
    const signal = { timestamp: Date.now(), pid: process.pid }
    fs.writeFileSync(getStopFile(), JSON.stringify(signal))
  } catch (error) {
    console.error('[Watchdog] stop signal not written:', (error as Error).message)
  }
  // Windows ends a command that is still running in the background together with this process.
  setTimeout(() => runCommandSync(...END_ALL), END_DELAY).unref()
  watchdog?.kill()
  watchdog = null
}

function removeStopFile() {
  try {
    fs.rmSync(getStopFile(), { force: true })
  } catch {
    // the watchdog then ends at once; the program runs without it
  }
}

/** Ends what an earlier run left; tells whether there was something. */
export async function checkAndKillOldWatchdog(): Promise<boolean> {
  const filter = ['/fo', 'csv', '/nh', '/fi', `imagename eq ${PROGRAM}`]
  const found = await runCommand('tasklist', filter, { timeLimit: COMMAND_TIME_LIMIT })
  if (!found.success || !found.stdout.toLowerCase().includes(PROGRAM)) return false
  console.log('[Watchdog] ending the one of an earlier run')
  const ended = await runCommand(...END_ALL)
  if (!ended.success) console.warn('[Watchdog] not ended:', ended.error)
  return true
}

export async function spawnWatchdogProcess(program: string) {
  // The operator may have quit meanwhile: a watchdog started now would bring the program back.
  if (isStopping) return
  const args = ['--exe', app.getPath('exe'), '--userdata', app.getPath('userData')]
  const started = await startDetached(program, args)
  if (!started.success) {
    console.error('[Watchdog] not started:', started.error)
    return
  }
  watchdog = started.child
  watchdogStartedByMe = true
  console.log('[Watchdog] started, process', watchdog.pid)
  if (isStopping) stopWatchdog()
}

import { type ChildProcess, spawn } from 'node:child_process'
import path from 'node:path'
import { app } from 'electron'
import { attempt } from '../../main/attempt'
import { writeExitFlag } from '../../main/closing/exit-flag'
import { saveOrdersAtOnce } from '../../main/closing/last-save'
import { stopWatchdog } from '../../main/upkeep/watchdog'
import { within } from '../../shared/time-limit'
import { shellState } from '../../shell-state'
import type { UpdateScene } from './types'

/** An installer that has run for so long counts as started. */
const INSTALLER_STARTUP_WINDOW = 2500
const EXIT_DELAY = 1000

type Trace = (
  scene: UpdateScene,
  detail: Record<string, unknown>,
  level?: 'info' | 'warn' | 'error',
) => void

/**
 * Starts the installer over the running installation. Once it counts as started, the program ends a
 * second later, past all its questions; fails when the installer gives up at once.
 */
export async function launchInstaller(exePath: string, trace: Trace): Promise<void> {
  // It ends all that runs from the program's folder, the viewers that print included.
  const { autoPrintQueueHandler: handler } = shellState
  const handOverAgain = handler?._handOvers.stop()
  saveOrdersAtOnce()
  try {
    await launch(exePath, trace)
  } catch (error) {
    handOverAgain?.()
    void handler?.endForceFinalized()
    throw error
  }
  void handler?._handOvers.endViewers()
}

async function launch(exePath: string, trace: Trace) {
  const installDir = path.dirname(app.getPath('exe'))
  let installer: ChildProcess
  let end: InstallerEnd | null
  try {
    // What a virus scanner forbids fails at once, a missing program is told by an event.
    installer = start(exePath, installDir)
    installer.once('spawn', () =>
      trace('installer_spawned', { pid: installer.pid, installDir, exePath }),
    )
    end = await within(INSTALLER_STARTUP_WINDOW, endOf(installer), null)
  } catch (error) {
    trace('installer_error', { error: (error as Error).message, exePath }, 'error')
    throw error
  }
  const { pid } = installer
  if (end && end.code !== 0) {
    trace('installer_exit_early', { pid, ...end }, 'error')
    throw new Error(`安装程序启动后立即退出（退出码 ${end.code}），安装未开始`)
  }
  if (end) trace('installer_exit_zero', { pid, signal: end.signal })
  installer.unref()
  // From now on every end of this program belongs to the update.
  shellState.isUpdating = true
  writeExitFlag('update')
  stopWatchdog()
  trace(end ? 'app_quit_after_installer_zero' : 'app_quit_for_install', { pid, installDir })
  const exit = () => {
    // What Windows has got meanwhile must not be printed again.
    void attempt('Updater', 'the last save', saveOrdersAtOnce)
    app.exit(0)
  }
  setTimeout(exit, EXIT_DELAY)
}

/**
 * The installer takes everything behind "/D=" for the folder, blanks included, and no quotes. So the
 * arguments go out as they are, and the program's path needs its own.
 */
const start = (exePath: string, installDir: string) =>
  spawn(exePath, ['/update', '/S', '/updated', `/D=${installDir}`], {
    argv0: `"${exePath}"`,
    detached: true,
    stdio: 'ignore',
    windowsVerbatimArguments: true,
  })

interface InstallerEnd {
  /** null when a signal ended it */
  code: number | null
  signal: NodeJS.Signals | null
}

const endOf = (installer: ChildProcess) =>
  new Promise<InstallerEnd>((resolve, reject) => {
    installer.once('exit', (code, signal) => resolve({ code, signal }))
    installer.on('error', reject)
  })

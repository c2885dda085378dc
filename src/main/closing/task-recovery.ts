import fs from 'node:fs'
import path from 'node:path'
import { app, BrowserWindow, type IpcMainEvent, ipcMain } from 'electron'
import { ISOLATED, keepInPlace } from '../../modules/base/keep-in-place'
import { getResourcePath } from '../../modules/base/resource-path'
import { getLanguage, t } from '../../shared/messages'
import { isEnding } from '../../shell-state'
import { RECOVERY_COUNTDOWN_SECONDS } from '../shell-constants'
import { recoveryDialogPage } from './recovery-dialog-page'

export { checkProcessingPrintTasks } from './processing-tasks'

const CHANNEL = 'recovery-dialog-result'
/** Leaves the tasks in the queue; the other answer, 0, deletes them. */
const SKIP = 1
/** The page counts down itself. This ends a page that hangs, and with it the lock on the main window. */
const COUNTDOWN_MS = (RECOVERY_COUNTDOWN_SECONDS + 1) * 1000
/** On a PC that is just starting, the page may take long to come; nothing is locked until then. */
const LOADING_LIMIT_MS = 120_000

let getMainWindow = (): BrowserWindow | null => null

export function initTaskRecovery(deps?: { getMainWindow?: typeof getMainWindow }) {
  if (typeof deps?.getMainWindow === 'function') getMainWindow = deps.getMainWindow
}

/**
 * Asks what is to become of the tasks that were printing when the program last ended: 0 or 1, or null
 * when the dialog ended with its main window or with the program, which decides nothing.
 */
export async function showTaskRecoveryDialog(taskNames: string[]): Promise<number | null> {
  const parent = getMainWindow()
  if (!parent || parent.isDestroyed()) return null
  try {
    return await ask(parent, taskNames)
  } catch (error) {
    console.error('[Main] task-recovery dialog not shown:', (error as Error).message)
    return SKIP
  }
}

function ask(parent: BrowserWindow, taskNames: string[]): Promise<number | null> {
  const dialog = openWindow(parent)
  const { webContents } = dialog
  const page = path.join(app.getPath('temp'), `recovery-dialog-${Date.now()}.html`)
  return new Promise((resolve) => {
    const onAnswer = (event: IpcMainEvent, answer: number) => {
      if (event.sender !== webContents) return
      resolve(answer)
      dialog.destroy()
    }
    const giveUp = (reason: unknown) => {
      console.error('[Main] task-recovery dialog failed:', reason)
      if (!dialog.isDestroyed()) dialog.destroy()
    }
    let limit = setTimeout(giveUp, LOADING_LIMIT_MS, 'its page does not come')
    ipcMain.on(CHANNEL, onAnswer)
    dialog.once('closed', () => {
      clearTimeout(limit)
      ipcMain.off(CHANNEL, onAnswer)
      removePage(page)
      // Windows closes the dialog of a window before the window itself.
      setImmediate(() => resolve(parent.isDestroyed() || isEnding() ? null : SKIP))
    })
    dialog.once('ready-to-show', () => {
      dialog.show()
      clearTimeout(limit)
      limit = setTimeout(giveUp, COUNTDOWN_MS, 'nobody answered')
    })
    // Being modal, a dead page would lock the operator out of the main window.
    webContents.once('render-process-gone', (_event, details) => giveUp(details.reason))
    loadPage(dialog, page, taskNames).catch(giveUp)
  })
}

/** At once: the program may be about to end. */
function removePage(file: string) {
  try {
    fs.rmSync(file, { force: true })
  } catch {
    // the system clears its temporary folder one day
  }
}

function openWindow(parent: BrowserWindow) {
  const dialog = new BrowserWindow({
    width: 420,
    height: 260,
    parent,
    modal: true,
    frame: false,
    transparent: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
    show: false,
    webPreferences: {
      ...ISOLATED,
      preload: getResourcePath('out/preload/recovery-dialog.cjs'),
      // The main window's content policy does not hold in a partition of its own.
      partition: 'recovery-dialog',
    },
  })
  keepInPlace(dialog.webContents)
  return dialog
}

async function loadPage(dialog: BrowserWindow, file: string, taskNames: string[]) {
  const html = recoveryDialogPage({
    language: getLanguage(),
    title: t('main.recovery.title'),
    message: taskNames.length
      ? t('main.recovery.bodyWithTask', { tasks: taskNames.join('、') })
      : t('main.recovery.body'),
    countdown: t('main.recovery.countdown'),
    seconds: RECOVERY_COUNTDOWN_SECONDS,
    deleteTask: t('main.recovery.deleteTask'),
    skip: t('main.recovery.skip'),
  })
  await fs.promises.writeFile(file, html)
  await dialog.loadFile(file)
}

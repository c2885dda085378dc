import { app, type BrowserWindow, dialog, type MessageBoxOptions, session } from 'electron'
import { t } from '../../shared/messages'
import type { ProcessingTaskCheck } from '../../shared/records/queue-data'
import { within } from '../../shared/time-limit'
import { attempt } from '../attempt'
import { bringMainWindowForward } from '../screen/bring-forward'
import { hasClosePassword } from '../settings/config'
import {
  CLEANUP_TIMEOUT_MS,
  CLOSE_FORCE_EXIT_DELAY_MS,
  TASK_CHECK_TIMEOUT_MS,
} from '../shell-constants'
import { flags } from './exit-flag'
import { showPasswordDialog } from './password-prompt'

type PrintingTasks = ProcessingTaskCheck['processingTasks']

interface TaskCheck {
  processingTasks?: PrintingTasks
}

const dependencies = {
  getMainWindow: (): BrowserWindow | null => null,
  checkProcessingPrintTasks: async (): Promise<TaskCheck> => ({}),
  cleanupAllResources: async () => {},
}

export function initCloseFlow(given: Partial<typeof dependencies>) {
  Object.assign(dependencies, given)
}

/** The one road by which the operator ends the program; it never fails towards its caller. */
export async function handleCloseLogic(): Promise<void> {
  try {
    const window = dependencies.getMainWindow()
    // The questions belong to the window, and would stay out of sight with a minimised one.
    if (window?.isMinimized()) bringMainWindowForward(window)
    if (window && (await mayClose(window))) await closeDown()
  } catch (error) {
    console.error('[Close] the program stays open:', error)
  }
}

async function mayClose(window: BrowserWindow): Promise<boolean> {
  if (await isPrinting(window)) return false
  const { response } = await dialog.showMessageBox(window, {
    type: 'question',
    title: t('main.close.quitConfirmTitle'),
    message: t('main.close.quitConfirmBody'),
    buttons: [t('main.close.confirm'), t('main.close.cancel')],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  })
  if (response !== 0) return false
  if (hasClosePassword() && !(await showPasswordDialog(dependencies.getMainWindow))) return false
  // The questions may have been open for hours.
  return !(await isPrinting(dependencies.getMainWindow()))
}

/** The end of the program would break a print off; the operator is told which tasks are printing. */
async function isPrinting(window: BrowserWindow | null): Promise<boolean> {
  const printing = await printingTasks()
  if (!printing.length) return false
  const names = printing.map((task) => task.orderNo || task.id || t('main.close.unknownTask'))
  const box: MessageBoxOptions = {
    type: 'warning',
    title: t('main.close.busyTitle'),
    message: t('main.close.busyBody', { task: names.join('、') }),
    buttons: [t('main.close.confirm')],
    defaultId: 0,
    noLink: true,
  }
  await (window ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box))
  return true
}

/** A check that fails or takes too long must not keep the operator from closing. */
async function printingTasks(): Promise<PrintingTasks> {
  try {
    const check = dependencies.checkProcessingPrintTasks()
    const answer: TaskCheck = await within(TASK_CHECK_TIMEOUT_MS, check, {})
    return answer.processingTasks ?? []
  } catch (error) {
    console.warn('[Close] the check for printing tasks failed:', error)
    return []
  }
}

/** From here there is no way back: every later close or quit belongs to this exit. */
async function closeDown() {
  flags.forceQuit = true
  // The window may have been rebuilt while the boxes were open.
  const window = dependencies.getMainWindow()
  await bounded('the clean-up', dependencies.cleanupAllResources)
  // The page keeps its login there: the next start asks for one.
  await bounded("clearing the page's data", () =>
    session.defaultSession.clearStorageData({ storages: ['localstorage', 'cookies', 'indexdb'] }),
  )
  // Arranged before the steps that could fail.
  setTimeout(() => app.exit(0), CLOSE_FORCE_EXIT_DELAY_MS).unref()
  await attempt('Close', "the window's end", () => {
    if (window && !window.isDestroyed()) window.destroy()
  })
  // Other windows may still be open, so the last one closing is no signal to rely on.
  app.quit()
}

/** Neither a failure nor a hanging step keeps the program open. */
async function bounded(name: string, work: () => Promise<void>) {
  const done = attempt('Close', name, work).then(() => true)
  if (await within(CLEANUP_TIMEOUT_MS, done, false)) return
  console.warn(`[Close] ${name} takes too long and goes on in the background`)
}

import { app, type BrowserWindow, dialog, session } from 'electron'
import { t } from '../shared/messages'
import type { ProcessingTaskCheck } from '../shared/records/queue-data'
import { within } from '../shared/time-limit'
import { hasClosePassword } from './config'
import { flags } from './exit-flag'
import { showPasswordDialog } from './password-prompt'
import {
  CLEANUP_TIMEOUT_MS,
  CLOSE_FORCE_EXIT_DELAY_MS,
  TASK_CHECK_TIMEOUT_MS,
} from './shell-constants'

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
    if (window && (await mayClose(window))) await closeDown()
  } catch (error) {
    console.error('[Close] the program stays open:', error)
  }
}

async function mayClose(window: BrowserWindow): Promise<boolean> {
  const printing = await printingTasks()
  if (printing.length) {
    const names = printing.map((task) => task.orderNo || task.id || t('main.close.unknownTask'))
    await dialog.showMessageBox(window, {
      type: 'warning',
      title: t('main.close.busyTitle'),
      message: t('main.close.busyBody', { task: names.join('、') }),
      buttons: [t('main.close.confirm')],
      defaultId: 0,
    })
    return false
  }
  const { response } = await dialog.showMessageBox(window, {
    type: 'question',
    title: t('main.close.quitConfirmTitle'),
    message: t('main.close.quitConfirmBody'),
    buttons: [t('main.close.confirm'), t('main.close.cancel')],
    defaultId: 0,
    cancelId: 1,
  })
  if (response !== 0) return false
  return !hasClosePassword() || showPasswordDialog(dependencies.getMainWindow)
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
  const cleanup = dependencies.cleanupAllResources().then(
    () => true,
    (error) => {
      console.warn('[Close] the clean-up failed:', error)
      return true
    },
  )
  if (!(await within(CLEANUP_TIMEOUT_MS, cleanup, false))) {
    console.warn('[Close] the clean-up takes too long, it goes on in the background')
  }
  // The page keeps its login there: the next start asks for one.
  const clearing = session.defaultSession
    .clearStorageData({ storages: ['localstorage', 'cookies', 'indexdb'] })
    .catch((error) => console.warn("[Close] the page's data could not be cleared:", error))
  await within(CLEANUP_TIMEOUT_MS, clearing, undefined)
  setTimeout(() => app.exit(0), CLOSE_FORCE_EXIT_DELAY_MS).unref()
  if (window && !window.isDestroyed()) window.destroy()
  // Other windows may still be open, so the last one closing is no signal to rely on.
  app.quit()
}

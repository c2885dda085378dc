import { type BrowserWindow, type IpcMainEvent, ipcMain } from 'electron'
import { safeSendToRenderer } from '../../modules/base/safe-send'
import type { ClosePasswordPrompt } from '../../shared/bridge/events'
import { bringMainWindowForward } from '../screen/bring-forward'
import { verifyClosePassword } from '../settings/config'

/** What the page has to show. It asks when it loads, or a reload would leave a prompt that nobody sees. */
let prompt: ClosePasswordPrompt = { visible: false }

/** The answer that an open prompt still owes; every caller meanwhile waits for the same one. */
let pending: Promise<boolean> | null = null

export const getClosePasswordPrompt = () => prompt

/** Asks for the close password inside the main window; true when the right one was entered. */
export async function showPasswordDialog(
  getMainWindow: () => BrowserWindow | null,
): Promise<boolean> {
  const window = getMainWindow()
  if (!window || !bringMainWindowForward(window) || window.webContents.isDestroyed()) return false
  if (pending) tell(window, prompt)
  pending ??= openPasswordDialog(window).finally(() => {
    pending = null
  })
  return pending
}

function tell(window: BrowserWindow, state: ClosePasswordPrompt) {
  prompt = state
  safeSendToRenderer(window, 'close-password-dialog', state)
}

function openPasswordDialog(window: BrowserWindow): Promise<boolean> {
  const page = window.webContents
  return new Promise((resolve) => {
    const onSubmit = (event: IpcMainEvent, password: unknown) => {
      if (event.sender !== page || typeof password !== 'string') return
      if (verifyClosePassword(password)) finish(true)
      else tell(window, { visible: true, error: true })
    }
    const onCancel = (event: IpcMainEvent) => {
      if (event.sender === page) finish(false)
    }
    const onClosed = () => finish(false)
    const finish = (answer: boolean) => {
      ipcMain.off('close-password-submit', onSubmit)
      ipcMain.off('close-password-cancel', onCancel)
      window.off('closed', onClosed)
      tell(window, { visible: false })
      resolve(answer)
    }
    ipcMain.on('close-password-submit', onSubmit)
    ipcMain.on('close-password-cancel', onCancel)
    window.once('closed', onClosed)
    tell(window, { visible: true, error: false })
  })
}

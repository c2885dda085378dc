/*
 * Brings the main window forward, has its page show a password prompt and waits for the page's
 * events. A right password, a cancel or the closing of the window settles the answer, while a
 * wrong password leaves the prompt open with an error.
 */
import { type BrowserWindow, type IpcMainEvent, ipcMain } from 'electron'
import type { MainEvents } from '../shared/bridge/events'
import { verifyClosePassword } from './config'
import { safeSendToRenderer } from './safe-send'

/** The answer that an open prompt still owes; every caller meanwhile waits for the same one. */
let pending: Promise<boolean> | null = null

/** Asks for the close password inside the main window; true when the right one was entered. */
export function showPasswordDialog(getMainWindow: () => BrowserWindow | null): Promise<boolean> {
  // The finally callback runs after this assignment even when the dialog answers at once, so a
  // finished promise is not left in `pending`.
  pending ??= openPasswordDialog(getMainWindow()).finally(() => {
    pending = null
  })
  return pending
}

async function openPasswordDialog(window: BrowserWindow | null): Promise<boolean> {
  // With no page to ask, the answer is false, as after a cancel.
  if (!window || window.isDestroyed() || window.webContents.isDestroyed()) return false
  if (window.isMinimized()) window.restore()
  if (!window.isVisible()) window.show()
  window.focus()

  const page = window.webContents
  const tell = (state: MainEvents['close-password-dialog']) =>
    safeSendToRenderer(window, 'close-password-dialog', state)
  return new Promise((resolve) => {
    const onSubmit = (event: IpcMainEvent, password: unknown) => {
      // ipcMain receives these events from any page of the program, so other senders are ignored,
      // as is a password that is not text.
      if (event.sender !== page || typeof password !== 'string') return
      if (verifyClosePassword(password)) finish(true)
      else tell({ visible: true, error: true })
    }
    const onCancel = (event: IpcMainEvent) => {
      if (event.sender === page) finish(false)
    }
    const onClosed = () => finish(false)
    // Takes off all three listeners, whichever event came; those on ipcMain would otherwise pile
    // up with each prompt.
    const finish = (answer: boolean) => {
      ipcMain.off('close-password-submit', onSubmit)
      ipcMain.off('close-password-cancel', onCancel)
      window.off('closed', onClosed)
      tell({ visible: false })
      resolve(answer)
    }
    ipcMain.on('close-password-submit', onSubmit)
    ipcMain.on('close-password-cancel', onCancel)
    window.once('closed', onClosed)
    tell({ visible: true, error: false })
  })
}

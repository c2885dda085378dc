import { BrowserWindow } from 'electron'
import { ISOLATED, keepInPlace } from '../base/keep-in-place'

const SHOWN_FOR_MS = 4000

/** A pop-up's window, which closes by itself. */
export class CardWindow {
  readonly window: BrowserWindow
  private readonly loaded: Promise<void>
  private timer = this.closeLater()
  private isClosing = false
  /** the page that takes the place of the one shown */
  private next: string | undefined

  constructor(place: { x: number; y: number; width: number; height: number }, page: string) {
    this.window = new BrowserWindow({
      ...place,
      frame: false,
      transparent: true,
      backgroundColor: '#00000000',
      alwaysOnTop: true,
      resizable: false,
      movable: false,
      skipTaskbar: true,
      focusable: false,
      // The main window's content policy does not hold in a partition of its own.
      webPreferences: { ...ISOLATED, partition: 'notifications' },
    })
    this.window.once('closed', () => this.close())
    keepInPlace(this.window.webContents)
    this.loaded = this.window
      .loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
      .catch((error) => this.complain(error))
  }

  /** Shows another page for the full time, in the same browser process. Tells whether it was not too late. */
  showInstead(page: string): boolean {
    if (this.isClosing) return false
    clearTimeout(this.timer)
    this.timer = this.closeLater()
    const isWaiting = this.next !== undefined
    this.next = page
    if (!isWaiting) void this.drawNext().catch((error) => this.complain(error))
    return true
  }

  /** Of several pages that come while the window loads, the last is drawn. */
  private async drawNext() {
    await this.loaded
    const page = JSON.stringify(this.next)
    this.next = undefined
    if (this.isClosing) return
    await this.window.webContents.executeJavaScript(
      `document.open(); document.write(${page}); document.close()`,
    )
  }

  private closeLater() {
    return setTimeout(() => this.close(), SHOWN_FOR_MS)
  }

  close(): void {
    clearTimeout(this.timer)
    this.isClosing = true
    if (!this.window.isDestroyed()) this.window.close()
  }

  /** The text of a failed load quotes the address, which is the whole page. */
  private complain({ code, message }: Error & { code?: string }) {
    if (!this.isClosing) console.warn('[Notification] 弹窗未加载:', code ?? message)
  }
}

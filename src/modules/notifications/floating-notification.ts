import { BrowserWindow, screen } from 'electron'
import { ISOLATED, keepInPlace } from '../../main/screen/keep-in-place'
import { t } from '../../shared/messages'
import { generateNotificationHTML, type NoticeKind } from './card-page'
import { type NoticeData, orderNumberOf, printerOf } from './order-texts'
import { showSystemNotificationNative } from './toast'

const MARGIN = 20
const GAP = 8
/** between cards that have moved up */
const STACK_GAP = 10
const SHOWN_FOR_MS = 4000

/** Tells the operator about orders on the desktop, also while the main window is hidden. */
export class FloatingNotification {
  /** the oldest first */
  readonly notificationWindows: BrowserWindow[] = []
  nextOffset = 0
  readonly maxNotifications = 3
  readonly notificationWidth = 350
  readonly notificationHeight = 96

  /** Fails when no window can be made; the toast is out by then. */
  showNotification(
    title: string,
    message: string,
    data: NoticeData | null = null,
    kind: NoticeKind = 'info',
  ): BrowserWindow {
    showSystemNotificationNative(title, message, data)
    const [oldest] = this.notificationWindows
    if (oldest && this.notificationWindows.length >= this.maxNotifications) {
      this.removeNotification(oldest)
      this.closeNotification(oldest)
    }
    const window = this.createWindow()
    const page = generateNotificationHTML(title, message, data, kind)
    window
      .loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
      .catch((error) => console.warn('[Notification] 弹窗未加载:', (error as Error).message))
    this.notificationWindows.push(window)
    this.nextOffset += this.notificationHeight + GAP
    const timer = setTimeout(() => this.closeNotification(window), SHOWN_FOR_MS)
    window.once('closed', () => {
      clearTimeout(timer)
      this.removeNotification(window)
      this.adjustNotificationPositions()
    })
    return window
  }

  showNewOrderNotification(order: NoticeData): BrowserWindow {
    const title = t(
      order.is_reprint === true ? 'main.notif.reprintTitle' : 'main.notif.newOrderTitle',
    )
    return this.showNotification(title, `${orderNumberOf(order)}_${printerOf(order)}`, order)
  }

  closeNotification(window: BrowserWindow): void {
    if (!window.isDestroyed()) window.close()
  }

  removeNotification(window: BrowserWindow): void {
    const index = this.notificationWindows.indexOf(window)
    if (index >= 0) this.notificationWindows.splice(index, 1)
  }

  /** Those that are left move up. */
  adjustNotificationPositions(): void {
    this.nextOffset = 0
    for (const window of this.notificationWindows) {
      if (!window.isDestroyed()) window.setPosition(this.left, MARGIN + this.nextOffset)
      this.nextOffset += this.notificationHeight + STACK_GAP
    }
  }

  private get left() {
    return screen.getPrimaryDisplay().workAreaSize.width - this.notificationWidth - MARGIN
  }

  private createWindow() {
    const window = new BrowserWindow({
      width: this.notificationWidth,
      height: this.notificationHeight,
      x: this.left,
      y: MARGIN + this.nextOffset,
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
    keepInPlace(window.webContents)
    return window
  }
}

import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { silence } from '../test-tools/silence'
import { generateNotificationHTML } from './card-page'
import { FloatingNotification } from './floating-notification'

const toasts = vi.hoisted((): object[] => [])
vi.mock('electron', async (original) => ({
  ...(await original<typeof import('electron')>()),
  screen: { getPrimaryDisplay: () => ({ workAreaSize: { width: 1920, height: 1040 } }) },
  Notification: class {
    constructor(options: object) {
      toasts.push(options)
    }
    show() {}
  },
  BrowserWindow: class extends EventEmitter {
    y: number
    isGone = false
    webContents = Object.assign(new EventEmitter(), {
      setWindowOpenHandler() {},
      session: { setPermissionRequestHandler() {}, setPermissionCheckHandler() {} },
    })
    constructor(options: { y: number }) {
      super()
      this.y = options.y
    }
    loadURL = async () => {}
    isDestroyed = () => this.isGone
    setPosition(_x: number, y: number) {
      this.y = y
    }
    close() {
      this.isGone = true
      setTimeout(() => this.emit('closed'))
    }
  },
}))

let notices: FloatingNotification
beforeEach(() => {
  silence()
  vi.useFakeTimers()
  toasts.length = 0
  notices = new FloatingNotification()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})
const places = () =>
  notices.notificationWindows.map((window) => (window as BrowserWindow & { y: number }).y)

test('three pop-ups stand below each other, move up and go by themselves', () => {
  for (const sn of ['1', '2', '3']) notices.showNewOrderNotification({ order_no: sn })
  expect(places()).toEqual([20, 124, 228])
  notices.showNotification('Cancelled', '4')
  expect(places()).toEqual([124, 228, 332])
  vi.advanceTimersByTime(1)
  expect(places()).toEqual([20, 126, 232])
  vi.advanceTimersByTime(4100)
  expect([places(), notices.nextOffset]).toEqual([[], 0])
  expect(toasts[0]).toMatchObject({ title: '新订单到达', body: expect.stringContaining('1_') })
})

test('whatever an order carries is shown as plain text', () => {
  const evil = `<img src=x onerror="alert('1')">`
  const card = generateNotificationHTML(
    evil,
    evil,
    { member_name: evil, removed_count: 2 },
    'warning',
  )
  expect(card).not.toContain('<img')
  expect(card.match(/&lt;img src=x onerror=&quot;alert\(&#39;1&#39;\)&quot;&gt;/g)).toHaveLength(4)
})

import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { silence } from '../test-tools/silence'
import { generateNotificationHTML } from './card-page'
import { FloatingNotification } from './floating-notification'

const toasts = vi.hoisted((): object[] => [])
/** what each window that was made has shown */
const made = vi.hoisted((): { pages: string[] }[] => [])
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
    pages: string[] = []
    webContents = Object.assign(new EventEmitter(), {
      isLoading: () => !this.pages.length,
      executeJavaScript: async (script: string) => void this.pages.push(script),
      setWindowOpenHandler() {},
      session: { setPermissionRequestHandler() {}, setPermissionCheckHandler() {} },
    })
    constructor(options: { y: number }) {
      super()
      this.y = options.y
    }
    async loadURL(address: string) {
      made.push(this)
      await new Promise((loaded) => setTimeout(loaded, 300))
      this.pages.push(decodeURIComponent(address))
    }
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
  toasts.length = made.length = 0
  notices = new FloatingNotification()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})
const places = () =>
  notices.notificationWindows.map((window) => (window as BrowserWindow & { y: number }).y)

const shown = () =>
  notices.notificationWindows.map((window) =>
    /<h1>(.*?)</.exec((window as unknown as { pages: string[] }).pages.at(-1) ?? '')?.at(1),
  )

test('three pop-ups stand below each other, move up and go by themselves', async () => {
  for (const sn of ['1', '2', '3']) notices.showNewOrderNotification({ order_no: sn })
  expect(places()).toEqual([20, 124, 228])
  await vi.advanceTimersByTimeAsync(1000)
  notices.showNotification('Cancelled', '4')
  expect(places()).toEqual([124, 228, 332])
  vi.advanceTimersByTime(1)
  expect(places()).toEqual([20, 126, 232])
  vi.advanceTimersByTime(4100)
  expect([places(), notices.nextOffset]).toEqual([[], 0])
  expect(toasts[0]).toMatchObject({ title: '新订单到达', body: expect.stringContaining('1_') })
})

test('a rush of orders shows the three newest in three windows, each for its whole time', async () => {
  for (let number = 1; number <= 30; number++) notices.showNotification(`a${number}`, '')
  await vi.advanceTimersByTimeAsync(900)
  expect(shown()).toEqual(['a28', 'a29', 'a30'])
  expect(made.map(({ pages }) => pages.length)).toEqual([2, 2, 2])

  for (let number = 1; number <= 30; number++) {
    notices.showNotification(`b${number}`, '')
    await vi.advanceTimersByTimeAsync(900)
  }
  expect([shown(), places(), made.length]).toEqual([['b28', 'b29', 'b30'], [20, 126, 232], 3])
  await vi.advanceTimersByTimeAsync(4000 - 900 - 1)
  expect(shown()).toEqual(['b30'])
  await vi.advanceTimersByTimeAsync(2)
  expect(shown()).toEqual([])
})

test('a window that is closing is not used for the next order', async () => {
  for (const title of ['1', '2', '3']) notices.showNotification(title, '')
  notices.closeNotification(notices.notificationWindows[0] as BrowserWindow)
  notices.showNotification('4', '')
  await vi.advanceTimersByTimeAsync(300)
  expect(shown()).toEqual(['2', '3', '4'])
})

test.each([
  [{ items: [{}, {}], files: [{}, {}, {}] }, '2'],
  [{ files: [{}, {}, {}] }, '3'],
  [{ file_path: '/a.pdf', file_name: 'a.pdf' }, '1'],
  [{ items_count: 7, items: [{}] }, '7'],
  [{ items: 'none' }, undefined],
])('the order %j is announced with its number of items, if that is known', (order, count) => {
  notices.showNewOrderNotification({ order_no: '1', ...order })
  const card = generateNotificationHTML('', '', order, 'info')
  expect(/>(\d+)个项目</.exec(card)?.[1]).toBe(count)
  const [{ body }] = toasts as [{ body: string }]
  expect(/项目数量: (\d+)/.exec(body)?.[1]).toBe(count)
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

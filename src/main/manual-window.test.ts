/*
 * Tests the manual's window with a fake BrowserWindow that records the addresses it loads and the
 * operations called on it. The tests send the window's events by hand and so decide when it is
 * ready or closed. They cover the single window, the addresses it accepts and a load that fails.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import { getDeployment } from '../shared/deployment'
import { openManualWindow } from './manual-window'
import { TestContents } from './test-contents'

class FakeWindow extends EventEmitter {
  static readonly opened: FakeWindow[] = []
  /**
   * Static, so that a test can make loading fail before the window exists: openManualWindow()
   * creates it and starts loading in the same call.
   */
  static loadURL = async (_url: string) => {}

  readonly loaded: string[] = []
  readonly webContents = new TestContents()
  readonly done: string[] = []
  isDestroyed = () => false
  isMinimized = () => this.done.at(-1) === 'minimize'
  isVisible = () => ['show', 'restore'].includes(this.done.at(-1) ?? '')
  show = () => this.done.push('show')
  restore = () => this.done.push('restore')
  focus = () => this.done.push('focus')

  constructor(readonly options: object) {
    super()
    FakeWindow.opened.push(this)
  }
  loadURL(url: string) {
    this.loaded.push(url)
    return FakeWindow.loadURL(url)
  }
}

vi.mock('electron', async (original) => ({
  ...(await original<object>()),
  // An ordinary function, since an arrow function cannot be called with new. The object it returns
  // takes the place of the new instance.
  BrowserWindow: function BrowserWindow(options: object) {
    return new FakeWindow(options)
  },
}))

const platform = getDeployment().releasePlatform

beforeEach(() => {
  // The tested module keeps its window from one test to the next. The closed event makes it forget
  // that window, so the next test gets a new one.
  FakeWindow.opened.at(-1)?.emit('closed')
  FakeWindow.opened.length = 0
})

test('the manual has one window, which comes back from wherever it was', () => {
  expect(openManualWindow()).toEqual({ success: true })
  const [window] = FakeWindow.opened as [FakeWindow]
  expect(window.options).toMatchObject({
    title: '打开操作手册',
    show: false,
    webPreferences: { partition: 'release-platform' },
  })
  expect(window.loaded).toEqual([`${platform}/site/manual`])
  // The window is created hidden and must not be shown before ready-to-show.
  expect(window.done).toEqual([])
  window.emit('ready-to-show')
  window.done.push('minimize')
  expect(openManualWindow()).toEqual({ success: true })
  expect(window.done).toEqual(['show', 'minimize', 'restore', 'focus'])
  expect(FakeWindow.opened).toHaveLength(1)
  window.emit('closed')
  // After closed, another call has to build a second window instead of using the dead one.
  openManualWindow()
  expect(FakeWindow.opened).toHaveLength(2)
})

test('it shows the release platform and nothing else, in this one window', () => {
  openManualWindow()
  const [{ webContents, loaded }] = FakeWindow.opened as [FakeWindow]
  const inside = `${platform}/site/printers`
  // The same host name at the start is not the same host.
  const outside = [`${platform}.evil.example/`, 'https://elsewhere.example/', 'file:///C:/', 'x']
  expect([inside, ...outside].filter((url) => webContents.leadsTo(url))).toEqual([inside])
  for (const url of [inside, ...outside]) webContents.openWindow(url)
  // The first entry is the manual itself, loaded at creation. Of the five addresses asked for
  // afterwards, the inside one alone is loaded.
  expect(loaded.slice(1)).toEqual([inside])
})

test('a manual that cannot be loaded leaves a window that can be closed', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(FakeWindow, 'loadURL').mockRejectedValueOnce(new Error('offline'))
  openManualWindow()
  // No ready-to-show is sent here, so the one show comes from the handler of the failed load,
  // which runs after openManualWindow() has returned.
  await vi.waitFor(() => expect(FakeWindow.opened[0]?.done).toEqual(['show']))
})

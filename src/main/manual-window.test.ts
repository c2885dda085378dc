import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import { getDeployment } from '../shared/deployment'
import { openManualWindow } from './manual-window'

type OpenHandler = (details: { url: string }) => { action: string }

class FakeWindow extends EventEmitter {
  static readonly opened: FakeWindow[] = []
  static loadURL = async (_url: string) => {}

  readonly loaded: string[] = []
  readonly webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler: (handler: OpenHandler) => {
      this.askForWindow = handler
    },
  })
  askForWindow: OpenHandler = () => ({ action: 'allow' })
  show = vi.fn()
  focus = vi.fn()
  isDestroyed = () => false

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
  BrowserWindow: function BrowserWindow(options: object) {
    return new FakeWindow(options)
  },
}))

const platform = getDeployment().releasePlatform
/** The same host name at the start is not the same host. */
const outside = [`${platform}.evil.example/`, 'https://elsewhere.example/', 'file:///C:/', 'x']

beforeEach(() => {
  FakeWindow.opened.at(-1)?.emit('closed')
  FakeWindow.opened.length = 0
})

test('the manual has one window, shown when it is ready', () => {
  expect([openManualWindow(), openManualWindow()]).toEqual([{ success: true }, { success: true }])
  const [window, ...others] = FakeWindow.opened as [FakeWindow]
  expect(others).toEqual([])
  expect(window.options).toMatchObject({ title: '打开操作手册', show: false })
  expect(window.loaded).toEqual([`${platform}/site/manual`])
  expect(window.focus).toHaveBeenCalledOnce()
  expect(window.show).not.toHaveBeenCalled()
  window.emit('ready-to-show')
  expect(window.show).toHaveBeenCalledOnce()
  window.emit('closed')
  openManualWindow()
  expect(FakeWindow.opened).toHaveLength(2)
})

test('its pages stay on the release platform and open no windows', () => {
  openManualWindow()
  const [window] = FakeWindow.opened as [FakeWindow]
  const isRefused = (url: string) => {
    const preventDefault = vi.fn()
    window.webContents.emit('will-navigate', { url, preventDefault })
    return preventDefault.mock.calls.length > 0
  }
  const inside = `${platform}/site/printers`
  expect([inside, ...outside].map(isRefused)).toEqual([false, true, true, true, true])
  for (const url of [inside, ...outside]) {
    expect(window.askForWindow({ url })).toEqual({ action: 'deny' })
  }
  expect(window.loaded.slice(1)).toEqual([inside])
})

test('a manual that cannot be loaded leaves a window that can be closed', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(FakeWindow, 'loadURL').mockRejectedValueOnce(new Error('offline'))
  openManualWindow()
  await vi.waitFor(() => expect(FakeWindow.opened[0]?.show).toHaveBeenCalledOnce())
})

import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTray, destroyTray, getTray, initTray, showBalloonTip } from './tray'

/** The icons that are there, each with its file and menu. */
const { icons, notifications } = vi.hoisted(() => ({
  icons: new Set<{ file: string; menu: { label: string; click(): void }[] }>(),
  notifications: [] as { options: object; emit(event: string): void }[],
}))

vi.mock('electron', async (importActual) => ({
  ...(await importActual<typeof import('electron')>()),
  Menu: { buildFromTemplate: (entries: unknown) => entries },
  Tray: class extends EventEmitter {
    menu = []
    constructor(readonly image: { file: string }) {
      super()
      icons.add(this as never)
    }
    get file() {
      return this.image.file
    }
    setToolTip() {}
    setContextMenu(menu: []) {
      this.menu = menu
    }
    destroy() {
      icons.delete(this as never)
    }
  },
  Notification: class extends EventEmitter {
    static isSupported = () => true
    constructor(readonly options: object) {
      super()
    }
    show() {
      notifications.push(this)
    }
  },
}))

const window = { shown: false, calls: [] as string[] }
const note = (call: string) => () => void window.calls.push(call)
const mainWindow = {
  isDestroyed: () => false,
  isMinimized: () => false,
  isVisible: () => window.shown,
  show: note('show'),
  focus: note('focus'),
  setSkipTaskbar: (skip: boolean) => note(`skip taskbar: ${skip}`)(),
} as unknown as BrowserWindow
const handleCloseLogic = vi.fn(async () => {})
const backOnScreen = ['show', 'focus', 'skip taskbar: false']

beforeEach(() => {
  initTray({ getMainWindow: () => mainWindow, handleCloseLogic })
  vi.spyOn(console, 'log').mockReturnValue()
})
afterEach(() => {
  destroyTray()
  vi.restoreAllMocks()
  Object.assign(window, { shown: false, calls: [] })
})

const only = () => {
  const [icon, ...others] = icons
  expect(others).toEqual([])
  return icon
}

test('one icon, with a menu that leads back to the window and out through the close flow', () => {
  createTray()
  createTray()
  const [show, manual, quit] = only()?.menu ?? []
  expect([show?.label, manual?.label, quit?.label]).toEqual(['显示主窗口', '打开操作手册', '退出'])
  show?.click()
  expect(window.calls).toEqual(backOnScreen)
  quit?.click()
  expect(handleCloseLogic).toHaveBeenCalledOnce()
  destroyTray()
  expect([getTray(), icons.size]).toEqual([null, 0])
})

test.each([
  [true, ['focus', 'skip taskbar: false']],
  [false, backOnScreen],
])('a click on the icon while the window is visible: %s', (shown, calls) => {
  createTray()
  window.shown = shown
  getTray()?.emit('click')
  expect(window.calls).toEqual(calls)
})

test('the picture stands in for a missing icon file, and without both there is no icon', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const missing = ['icon.ico']
  const existsSync = fs.existsSync
  vi.spyOn(fs, 'existsSync').mockImplementation(
    (file) => !missing.some((name) => `${file}`.endsWith(name)) && existsSync(file),
  )
  createTray()
  expect(only()?.file).toMatch(/src.assets.icons.icon_256\.png$/)
  missing.push('icon_256.png')
  createTray()
  expect(getTray()).toBeNull()

  showBalloonTip('without', 'picture')
  expect(notifications.pop()?.options).toEqual({ title: 'without', body: 'picture', silent: true })
})

test('a click on a notification brings the window back', () => {
  showBalloonTip('title', 'body')
  const notification = notifications.pop()
  expect(notification?.options).toMatchObject({ icon: expect.stringMatching(/icon_256\.png$/) })
  notification?.emit('click')
  expect(window.calls).toEqual(backOnScreen)
})

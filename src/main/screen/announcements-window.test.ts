/*
 * Opens the announcements in a fake Electron window that records what is done to it. One test
 * follows the window from hidden to shown, tries addresses it must refuse, and then opens it again
 * before and after it is closed.
 */
import { expect, test, vi } from 'vitest'
import { openAnnouncementsWindow } from './announcements-window'
import { TestWindow } from './test-window'

vi.mock('electron', async (original) => ({
  ...(await original<object>()),
  // A plain function, since an arrow function cannot be called with `new`. The object it returns
  // becomes the result of `new`.
  BrowserWindow: function BrowserWindow(options: object) {
    return new TestWindow(options)
  },
}))

const address = 'https://releases.example/site/public-announcements?channel=production&arch=x64'

test('the announcements have one window, which shows this one page', () => {
  expect(openAnnouncementsWindow(address)).toEqual({ success: true })
  const [window] = TestWindow.opened as [TestWindow]
  const { webContents, loaded, done } = window
  expect(window.options).toMatchObject({
    show: false,
    webPreferences: { contextIsolation: true, nodeIntegration: false, sandbox: true },
  })
  window.emit('ready-to-show')
  expect([loaded, done]).toEqual([[address], ['show']])

  // The first four differ from the address in one part: query, path, host or scheme. The last
  // cannot be parsed.
  const others = [
    address.replace('production', 'test'),
    address.replace('public-announcements', 'manual'),
    address.replace('releases', 'other'),
    address.replace('https', 'http'),
    'no address',
  ]
  for (const event of ['will-navigate', 'will-redirect']) {
    expect([address, ...others].filter((url) => webContents.leadsTo(url, { event }))).toEqual([
      address,
    ])
  }
  // New windows are refused even for the page's own address.
  for (const url of [address, ...others]) {
    expect(webContents.openWindow(url)).toEqual({ action: 'deny' })
  }

  openAnnouncementsWindow(address)
  expect([TestWindow.opened.length, done.at(-1)]).toEqual([1, 'focus'])
  window.emit('closed')
  openAnnouncementsWindow(address)
  expect(TestWindow.opened).toHaveLength(2)
})

/*
 * Opens the manual through openManualWindow with TestWindow in the platform's place, and reads
 * from its lists what was loaded and done. The module under test remembers its window between
 * calls, so each test starts by closing those before it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { getDeployment } from '../../shared/deployment'
import { openManualWindow } from './manual-window'
import { TestWindow } from './test-window'

vi.mock('electron', async (original) => ({
  ...(await original<object>()),
  BrowserWindow: function BrowserWindow(options: object) {
    return new TestWindow(options)
  },
}))

const platform = getDeployment().releasePlatform

beforeEach(() => TestWindow.closeAll())

test('the manual has one window, which comes back from wherever it was', () => {
  expect(openManualWindow()).toEqual({ success: true })
  const [window] = TestWindow.opened as [TestWindow]
  expect(window.options).toMatchObject({
    title: '打开操作手册',
    show: false,
    webPreferences: { partition: 'release-platform' },
  })
  expect(window.loaded).toEqual([`${platform}/site/manual`])
  expect(window.done).toEqual([])
  window.emit('ready-to-show')
  // TestWindow goes by its last entry: minimize makes it minimised, and after restore it counts as
  // visible, so no second show follows.
  window.done.push('minimize')
  expect(openManualWindow()).toEqual({ success: true })
  expect(window.done).toEqual(['show', 'minimize', 'restore', 'focus'])
  expect(TestWindow.opened).toHaveLength(1)
  window.emit('closed')
  openManualWindow()
  expect(TestWindow.opened).toHaveLength(2)
})

test('it shows the release platform and nothing else, in this one window', () => {
  openManualWindow()
  const [{ webContents, loaded }] = TestWindow.opened as [TestWindow]
  const inside = `${platform}/site/printers`
  // The same host name at the start is not the same host.
  const outside = [`${platform}.evil.example/`, 'https://elsewhere.example/', 'file:///C:/', 'x']
  expect([inside, ...outside].filter((url) => webContents.leadsTo(url))).toEqual([inside])
  for (const url of [inside, ...outside]) webContents.openWindow(url)
  // The first address loaded is the manual itself; after it only the inside one may follow, in the
  // same window.
  expect(loaded.slice(1)).toEqual([inside])
})

test('a manual that cannot be loaded leaves a window that can be closed', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(TestWindow, 'loadURL').mockRejectedValueOnce(new Error('offline'))
  openManualWindow()
  // ready-to-show is never emitted here, so this show comes from the failed load.
  await vi.waitFor(() => expect(TestWindow.opened[0]?.done).toEqual(['show']))
})

import fs from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { TestContents } from '../../../main/screen/test-contents'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { silence } from '../../test-tools/silence'
import { UnprintablePage } from './html-to-pdf'

/** What happens in the windows, in its order. */
const events: string[] = []

class FakeWindow {
  page = ''
  readonly webContents = Object.assign(new TestContents(), {
    executeJavaScript: async (script: string) => script,
    printToPDF: async () => {
      events.push(`renders ${this.page}`)
      await new Promise(setImmediate)
      return Buffer.from(`PDF of ${this.page}`)
    },
  })
  constructor() {
    events.push('new window')
  }
  async loadFile(page: string) {
    this.page = page
    if (page === 'endless.html') await new Promise(() => {})
    if (page === 'heavy.html') {
      // The platform leaves whoever waits for such a page without an answer.
      setImmediate(() => this.webContents.emit('render-process-gone', {}, { reason: 'oom' }))
      await new Promise(() => {})
    }
    if (page === 'missing.html') throw Object.assign(new Error(), { code: 'ERR_FILE_NOT_FOUND' })
  }
  isDestroyed = () => false
  destroy = () => events.push('window destroyed')
}
vi.mock('electron', async (original) => ({
  ...(await original<object>()),
  BrowserWindow: function BrowserWindow() {
    return new FakeWindow()
  },
}))

beforeEach(() => {
  silence()
  events.length = 0
})

test('pages are rendered one after the other in one window, and a broken one stops no other', async () => {
  const handler = new AutoPrintQueueHandlerV2()
  const printed: string[] = []
  const temporaryFiles: string[] = []
  vi.spyOn(handler, '_submitPrintJob').mockImplementation(async (file, _printer, copies) => {
    if (file === 'c.JPG') return { success: false, error: '', end: 'refused' }
    temporaryFiles.push(file)
    printed.push(`${copies} × ${fs.readFileSync(file)}`)
    return { success: false, error: 'no paper', end: 'refused' }
  })
  const print = (file: string) => handler.printHtmlFile(file, 'Laser', null, 2)
  expect(await Promise.all(['a.html', 'missing.html', 'b.html', 'c.JPG'].map(print))).toEqual([
    { success: false, error: 'no paper' },
    { success: false, error: '加载HTML文件失败: ERR_FILE_NOT_FOUND', needsRetry: true },
    { success: false, error: 'no paper' },
    { success: false, error: '图片打印失败' },
  ])
  expect(printed.sort()).toEqual(['2 × PDF of a.html', '2 × PDF of b.html'])
  expect(temporaryFiles.filter((file) => fs.existsSync(file))).toEqual([])
  await handler.onAppWillQuit()
  expect(events).toEqual([
    ...['new window', 'renders a.html', 'window destroyed'],
    ...['new window', 'renders b.html', 'window destroyed'],
  ])
})

test('a page that cannot be printed is to blame itself, and holds up the next one for a minute at most', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const handler = new AutoPrintQueueHandlerV2()
  const print = (page: string, complaint = '') =>
    handler
      ._htmlToPdfBuffer(page, { pageSize: { width: 4, height: 6 }, check: complaint })
      .then(String, (error) => error)
  const pages = [print('heavy.html'), print('a.html', 'too large'), print('endless.html')]
  const next = print('b.html')
  expect(await Promise.all(pages.slice(0, 2))).toEqual([
    new UnprintablePage('内容过大'),
    new UnprintablePage('too large'),
  ])
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1))
  vi.advanceTimersByTime(60_000)
  expect(await pages[2]).toEqual(new UnprintablePage('处理超时'))
  expect(await next).toBe('PDF of b.html')
  // What a picture takes in memory goes with its window.
  expect(events.filter((event) => event === 'window destroyed')).toHaveLength(4)
  vi.useRealTimers()
})

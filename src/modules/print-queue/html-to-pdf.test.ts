import fs from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { TestContents } from '../../main/screen/test-contents'
import { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import { silence } from '../test-tools/silence'

/** What happens in the windows, in its order. */
const events: string[] = []

class FakeWindow {
  page = ''
  readonly webContents = Object.assign(new TestContents(), {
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

beforeEach(() => void silence())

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

import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { type FileKind, fileOf, makeFile } from '../../../../sim/cloud/order-files/kinds'
import { setLanguage } from '../../../shared/messages'
import { openPdf } from '../../../shared/pdf-composer/open-pdf'
import type { OrderItem } from '../../../shared/records/print-task'
import { checkPdf } from '../../pdf-worker/check-pdf'
import { photoToPdf } from '../../pdf-worker/child/photo-to-pdf'
import { getPdfWorkerHost } from '../../pdf-worker/host'
import { PdfThread } from '../../pdf-worker/pdf-thread'
import { PdfWorkerFailure } from '../../pdf-worker/worker-failure'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { silence } from '../../test-tools/silence'
import { windUntilDone } from '../../test-tools/wind-on'
import { fileProcess } from './file-process'

const handler = fileProcess as unknown as Handler
const host = getPdfWorkerHost()
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'orders-'))
let logger: ReturnType<typeof silence>

/** The worker's work, done here. */
beforeEach(() => {
  vi.restoreAllMocks()
  logger = silence()
  vi.spyOn(host, 'validatePdf').mockImplementation((file) => checkPdf(file, openPdf))
  vi.spyOn(host, 'convertImageToPdf').mockImplementation((imagePath, orderItem, tempDir) =>
    photoToPdf({ imagePath, orderItem, tempDir }),
  )
})

function store(name: string, content: Uint8Array) {
  const print_url = path.join(folder, name)
  fs.writeFileSync(print_url, content)
  return { order_item_id: name, print_url }
}

async function check(item: OrderItem) {
  const { validItems, errorItems } = await handler._validatePrintFiles([item])
  return { valid: validItems[0], error: errorItems[0] }
}

describe('the files that a shop gets', () => {
  const good: [kind: FileKind, pages: number][] = [
    ['document', 2],
    ['long', 2000],
    ['encrypted', 2],
    ['blank', 4],
    ['rotated', 4],
    ['odd-sizes', 5],
    ['huge', 10],
  ]
  test.each(good)('%s: prints as it is', async (kind, pageCount) => {
    const item = { ...store(fileOf(kind).name, await makeFile(kind)), copy_num: 3 }
    const { size: fileSize } = fs.statSync(item.print_url)
    const checked = { filePath: item.print_url, copies: 3, pageCount, fileSize, status: 'valid' }
    expect((await check(item)).valid).toEqual({ orderItem: item, itemIndex: 0, ...checked })
  })

  test.each<FileKind>(['photo', 'png', 'jpeg-named-png', 'exif-turned', 'cmyk'])(
    '%s: becomes a page',
    async (kind) => {
      const { valid } = await check(store(fileOf(kind).name, await makeFile(kind)))
      expect(valid).toMatchObject({ copies: 1, pageCount: 1, isProcessed: true })
      expect(path.dirname(`${valid?.filePath}`)).toBe(path.join(os.tmpdir(), 'photo-print-pdfs'))
    },
  )

  const bad: [kind: FileKind, errorCode: string, errorMessage: string, logText: string][] = [
    ['line-break-first', 'invalid_pdf', '非有效PDF文件：{file}', '非有效PDF文件: {file}'],
    ['web-page', 'invalid_pdf', '非有效PDF文件：{file}', '非有效PDF文件: {file}'],
    [
      'locked',
      'file_corrupted',
      'PDF文件损坏：文件已加密，去除密码后即可打印',
      'PDF文件损坏: {file}',
    ],
    ['half', 'file_corrupted', 'PDF文件损坏：文件不完整', 'PDF文件损坏: {file}'],
    ['empty', 'file_empty', '文件为空：{file}', '文件为空: {file}'],
  ]
  test.each(bad)('%s: %s', async (kind, errorCode, message, logText) => {
    const item = store(fileOf(kind).name, await makeFile(kind))
    const named = (text: string) => text.replace('{file}', item.print_url)
    expect((await check(item)).error).toEqual({
      ...{ orderItem: item, itemIndex: 0, filePath: item.print_url, errorCode },
      ...{ errorMessage: named(message), detectedAt: expect.stringMatching(/^\d{4}-.*Z$/) },
    })
    const entry = `[AutoPrintQueueHandlerV2] [文件预检] 订单项 ${item.order_item_id} ${named(logText)}`
    expect(logger.warn).toHaveBeenCalledExactlyOnceWith('file_process_warn', { message: entry })
  })
})

test('a shop that reads no Chinese learns that a locked document prints without its password', async () => {
  setLanguage('en-US')
  onTestFinished(() => setLanguage('zh-CN'))
  const { error } = await check(store('payslip.pdf', await makeFile('locked')))
  const text = 'PDF file corrupted: it is locked, and prints once its password is removed'
  expect(error?.errorMessage).toBe(text)
})

describe('what is wrong before anybody looks into a file', () => {
  const url = 'https://files.example/a.pdf'
  const items: [item: OrderItem, errorCode: string, errorMessage: string][] = [
    [{ print_url: '' }, 'file_path_missing', '订单项缺少文件路径信息'],
    [{ print_url: '', file_url: url }, 'file_not_found', `文件不存在：${url}`],
    [
      store('letter.DOCX', Buffer.from('x')),
      'unsupported_format',
      '不支持的.docx文件格式，仅支持PDF、JPG、PNG',
    ],
    [
      store('letter', Buffer.from('x')),
      'unsupported_format',
      '不支持的文件格式，仅支持PDF、JPG、PNG',
    ],
  ]
  test.each(items)('%j', async (item, errorCode, errorMessage) => {
    expect((await check(item)).error).toMatchObject({ errorCode, errorMessage })
  })

  test('a byte more than 100 MB', async () => {
    const item = store('large.PDF', new Uint8Array())
    vi.mocked(host.validatePdf).mockResolvedValue({ ok: true, pageCount: 1 })
    fs.truncateSync(item.print_url, 100 * 2 ** 20)
    expect((await check(item)).valid).toMatchObject({ fileSize: 104_857_600 })
    fs.truncateSync(item.print_url, 100 * 2 ** 20 + 1)
    const errorMessage = '文件过大（100.00MB），超过100MB限制'
    expect((await check(item)).error).toMatchObject({ errorCode: 'file_too_large', errorMessage })
  })
})

test.each<FileKind>(['document', 'photo'])(
  '%s: a virus scanner that holds it at every step costs only time',
  async (kind) => {
    const item = store(fileOf(kind).name, await makeFile(kind))
    for (const step of ['stat', 'open', 'readFile'] as const) {
      const real = fs.promises[step] as (...args: unknown[]) => Promise<never>
      const refuse = async () => {
        throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' })
      }
      const spy = vi.spyOn(fs.promises, step).mockImplementation(real)
      for (let looks = 0; looks < 10; looks++) spy.mockImplementationOnce(refuse)
    }
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const { valid } = await windUntilDone(check(item))
    vi.useRealTimers()
    expect(valid?.status).toBe('valid')
  },
)

test('good and bad files keep their order, whichever is looked into first', async () => {
  const items = [1, 2, 3, 4, 5].map((id) => store(`${id}.pdf`, Buffer.from(`${id}`)))
  vi.mocked(host.validatePdf).mockImplementation(async (file) => {
    const id = Number(path.parse(file).name)
    for (let turns = 0; turns < 50 - 10 * id; turns++) await null
    return id % 2 ? { ok: true, pageCount: id } : { ok: false, errorCode: 'invalid_pdf', error: '' }
  })
  const { validItems, errorItems, summary } = await handler._validatePrintFiles(items)
  expect(validItems.map(({ itemIndex, pageCount }) => [itemIndex, pageCount])).toEqual([
    [0, 1],
    [2, 3],
    [4, 5],
  ])
  expect(errorItems.map(({ itemIndex }) => itemIndex)).toEqual([1, 3])
  expect(summary).toEqual({ totalItems: 5, validCount: 3, errorCount: 2 })
})

describe('when the worker fails', () => {
  const failure = new Error('pdf worker 退出（code=1）')

  test('a document is looked into without it', async () => {
    const refused = new PdfWorkerFailure('pdf worker 暂不可用', 'unavailable')
    vi.mocked(host.validatePdf).mockRejectedValue(refused)
    const look = vi.spyOn(PdfThread.prototype, 'validatePdf')
    look.mockResolvedValueOnce({ ok: true, pageCount: 7 }).mockRejectedValueOnce(refused)
    const item = store('a.pdf', Buffer.from('%PDF-1.7'))
    expect((await check(item)).valid?.pageCount).toBe(7)
    expect(logger.warn).toHaveBeenCalledWith('file_process_warn', {
      message:
        '[AutoPrintQueueHandlerV2] [文件预检] 订单项 a.pdf worker 不可用，回退主进程预检: pdf worker 暂不可用',
    })
    expect((await check(item)).valid?.pageCount).toBe(1)
  })

  test('a photo prints as it is', async () => {
    vi.mocked(host.convertImageToPdf).mockRejectedValue(failure)
    const item = store('a.JPG', await makeFile('photo'))
    const photo = { filePath: item.print_url, pageCount: 1, isProcessed: false }
    expect((await check(item)).valid).toMatchObject(photo)
  })

  test('nothing is merged', async () => {
    const merge = vi.spyOn(host, 'mergePdfs').mockRejectedValueOnce(failure).mockResolvedValue()
    const files = [{ filePath: 'a', copies: 2 }]
    const error = 'pdf worker 退出（code=1）'
    expect(await handler._mergePdfFiles(files, 'out')).toEqual({ success: false, error })
    expect(logger.error).toHaveBeenCalledWith('file_process_error', {
      message: `[AutoPrintQueueHandlerV2] [合并打印] 合并PDF失败: ${error}`,
    })
    expect(await handler._mergePdfFiles(files, 'out')).toEqual({ success: true, mergedPath: 'out' })
    expect(merge).toHaveBeenCalledWith(files, 'out')
  })
})

test.each<[OrderItem, string]>([
  [{ method: 'photo', format_size: 6, color_type: 'hb', print_way: 'sm' }, 'color simplex 6寸'],
  [{ method: 'photo', format_size: '5' }, 'color simplex 5寸'],
  [{ method: 'photo', format_size: 7 }, 'color simplex'],
  [{ method: '', format_size: 6, color_type: 'cs', print_way: 'sm' }, 'color duplex'],
  [{}, 'monochrome simplex'],
])('%j prints in %s', (item, expected) => {
  expect(Object.values(handler._resolvePrintParams(item)).join(' ')).toBe(expected)
})

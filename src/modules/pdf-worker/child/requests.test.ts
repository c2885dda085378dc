import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeAll, describe, expect, test } from 'vitest'
import { type FileKind, makeFile } from '../../../../sim/cloud/order-files/kinds'
import { readSheets } from '../../../../sim/cloud/order-files/read-sheets'
import type { OrderItem } from '../../../shared/records/print-task'
import type { PdfWorkerReply } from '../protocol'
import { answerRequests } from './requests'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'worker-'))
const at = (name: string) => path.join(folder, name)
const two = at('two.pdf')
const photo = at('photo.png')
const result = at('new/folder/result.pdf')

let send: (message: unknown) => void
const replies: PdfWorkerReply[] = []
let replied = () => {}
beforeAll(async () => {
  fs.writeFileSync(two, await makeFile('document', { file: 2 }))
  fs.writeFileSync(photo, await makeFile('jpeg-named-png'))
  answerRequests({
    onMessage: (handler) => {
      send = handler
    },
    post: (reply) => {
      replies.push(reply)
      replied()
    },
  })
})

function ask(request: object) {
  const reply = new Promise<void>((resolve) => {
    replied = resolve
  })
  send(request)
  return reply.then(() => replies.pop())
}

const pagesOf = async (file: string) =>
  (await readSheets(fs.readFileSync(file))).map(({ pages }) =>
    pages.map(({ file, page }) => `${file}.${page}`).join(' '),
  )

test('what is no request gets no answer', async () => {
  for (const message of [undefined, null, {}, { id: '1', type: 'validate', filePath: two }]) {
    send(message)
  }
  const result = { ok: true, pageCount: 2 }
  expect(await ask({ id: 7, type: 'validate', filePath: two })).toEqual({ id: 7, ok: true, result })
  expect(replies).toEqual([])
})

describe('process', () => {
  const orders: [order: object, sheets: string[]][] = [
    [{ pageRange: '', shrink: '0', copies: 3 }, ['2.1', '2.2']],
    [{ pageRange: '2,1,1', shrink: '0', copies: 3 }, ['2.2', '2.1', '2.1']],
    [
      { pageRange: '2,1,1', shrink: '2-1', copies: 3 },
      ['2.2 2.1', '2.1 2.2', '2.1 2.1', '2.2 2.1', '2.1'],
    ],
    [{ pageRange: '3-9', shrink: '', copies: 1 }, []],
  ]
  test.each(orders)('%j', async (order, sheets) => {
    const request = { inputPath: two, outputPath: result, paperSize: 'A4', ...order }
    const pageCount = sheets.length
    expect(await ask({ id: 1, type: 'any other', ...request })).toEqual({
      id: 1,
      ok: true,
      pageCount,
    })
    expect(await pagesOf(result)).toEqual(sheets)
  })

  test('a document that cannot be read fails it', async () => {
    const request = { inputPath: photo, outputPath: at('none.pdf'), pageRange: '1' }
    expect(await ask({ id: 1, ...request })).toMatchObject({ id: 1, ok: false })
    expect(fs.existsSync(at('none.pdf'))).toBe(false)
  })
})

describe('merge', () => {
  test('each file in its place, as often as its copies say', async () => {
    const other = at('other.pdf')
    fs.writeFileSync(other, await makeFile('encrypted', { file: 1, pages: 1 }))
    const files = [
      { filePath: other },
      { filePath: two, copies: 2 },
      { filePath: other, copies: 0 },
    ]
    expect(await ask({ id: 1, type: 'merge', files, outputPath: result })).toEqual({
      id: 1,
      ok: true,
    })
    expect(await pagesOf(result)).toEqual(['1.1', '2.1', '2.2', '2.1', '2.2', '1.1'])
  })

  test('a single file, wanted once, is copied byte for byte', async () => {
    const files = [{ filePath: photo, copies: 1 }]
    await ask({ id: 1, type: 'merge', files, outputPath: at('copy') })
    expect(fs.readFileSync(at('copy')).equals(fs.readFileSync(photo))).toBe(true)
  })

  const missing = at('missing.pdf')
  const failures: [what: string, files: object[], error: unknown][] = [
    ['nothing', [], '没有文件需要合并'],
    ['a missing file', [{ filePath: missing }], `文件不存在: ${missing}`],
    [
      'one missing among others',
      [{ filePath: two }, { filePath: missing }],
      `文件不存在: ${missing}`,
    ],
    [
      'one damaged among others',
      [{ filePath: two }, { filePath: photo }],
      expect.stringMatching(/^处理文件失败: .*photo.png, 错误: ./),
    ],
  ]
  test.each(failures)('%s fails it whole', async (_, files, error) => {
    const outputPath = at('failed.pdf')
    const reply = await ask({ id: 1, type: 'merge', files, outputPath })
    expect(reply).toEqual({ id: 1, ok: false, error })
    expect(fs.existsSync(outputPath)).toBe(false)
  })
})

describe('convertImage', () => {
  const item = (method: string, format_size: string | number, paper_size: string) =>
    ({ method, format_size, paper_size }) as OrderItem

  async function convert(orderItem: OrderItem) {
    const request = { imagePath: photo, orderItem, tempDir: folder }
    const reply = await ask({ id: 1, type: 'convertImage', ...request })
    const file = `${reply?.ok && reply.result}`
    const [sheet] = await readSheets(fs.readFileSync(file))
    return { file, sheet }
  }

  const papers: [item: OrderItem, width: number, height: number][] = [
    [item('photo', 5, 'A4'), 252.28, 360],
    [item('photo', '6', 'A4'), 289.13, 430.87],
    [item('photo', 7, 'A5'), 420, 595],
    [item('', '6', ''), 595, 842],
  ]
  test.each(papers)('%j', async (orderItem, width, height) => {
    const { file, sheet } = await convert(orderItem)
    expect(path.relative(folder, file)).toMatch(/^photo-print-pdfs.photo_\d{13}_[0-9a-z]{6}\.pdf$/)
    expect([sheet?.width, sheet?.height]).toEqual([
      expect.closeTo(width, 2),
      expect.closeTo(height, 2),
    ])
  })

  /** A landscape photo loses its sides, an upright one above and below; each fills the page. */
  const photos: [kind: FileKind, place: object][] = [
    ['photo', { x: -179, y: 431, scale: 1.496 }],
    ['cmyk', { x: -179, y: 431, scale: 1.496 }],
    ['png', { x: -179, y: 431, scale: 2.992 }],
    ['exif-turned', { x: 0, y: 432, scale: 1.004 }],
  ]
  test.each(photos)('%s: upright, and to every edge', async (kind, place) => {
    fs.writeFileSync(photo, await makeFile(kind))
    const { sheet } = await convert(item('photo', 6, ''))
    const [page] = sheet?.pages ?? []
    const rounded = page && { x: Math.round(page.x), y: Math.round(page.y), scale: page.scale }
    expect({ ...rounded, turned: page?.turned }).toEqual({ ...place, turned: 0 })
  })

  test('what is no picture fails it', async () => {
    const error = expect.stringMatching(/^图片无法嵌入PDF: ./)
    const request = { type: 'convertImage', imagePath: two, orderItem: {}, tempDir: folder }
    expect(await ask({ id: 1, ...request })).toEqual({ id: 1, ok: false, error })
  })
})

test('validate: a file that cannot be read is a finding, too', async () => {
  const result = {
    ok: false,
    errorCode: 'file_access_error',
    error: expect.stringContaining('ENOENT'),
  }
  const reply = await ask({ id: 1, type: 'validate', filePath: at('missing.pdf') })
  expect(reply).toEqual({ id: 1, ok: true, result })
})

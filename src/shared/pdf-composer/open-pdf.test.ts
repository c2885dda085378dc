import { PDFDocument, PDFParser, type PDFRawStream, PDFRef } from '@cantoo/pdf-lib'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeFile } from '../../../sim/cloud/order-files/kinds'
import { readSheets } from '../../../sim/cloud/order-files/read-sheets'
import { openPdf } from './open-pdf'

async function photoPage(useObjectStreams: boolean) {
  const pdf = await PDFDocument.create()
  const photo = await pdf.embedJpg(await makeFile('photo'))
  pdf.addPage([432, 288]).drawImage(photo, { width: 432, height: 288 })
  return pdf.save({ useObjectStreams })
}

const documents = {
  'one page': () => makeFile('document', { pages: 1 }),
  'three pages': () => makeFile('document', { pages: 3 }),
  'a photo': () => photoPage(true),
  'a photo, the old way': () => photoPage(false),
}

test.each(Object.entries(documents))(
  '%s: cut off anywhere, none opens with less on it',
  async (_, make) => {
    const whole = await make()
    const expected = await readSheets(whole)
    // The end is what tells; there every byte counts.
    const cuts = Array.from({ length: 300 }, (_, back) => whole.length - 1 - back)
    for (let at = 0; at < whole.length; at += whole.length / 100) cuts.push(Math.floor(at))
    let opened = 0
    for (const length of cuts) {
      const cut = whole.subarray(0, length)
      const pages = await openPdf(cut)
        .then((pdf) => pdf.getPageCount())
        .catch(() => 0)
      if (!pages) continue
      opened++
      expect(await readSheets(cut), `of ${whole.length} bytes ${length}`).toEqual(expected)
    }
    expect(opened).toBeGreaterThan(0)
  },
)

test('a document without a list of its objects, but with its end, opens', async () => {
  const pdf = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R]>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 3 3]>> endobj
trailer <</Root 1 0 R>>`
  expect((await openPdf(Buffer.from(pdf))).getPageCount()).toBe(1)
})

test('a picture whose length stands behind it is whole, and not searched at each byte for its end', async () => {
  // The library keeps it to itself.
  const parser = PDFParser.prototype as unknown as { matchKeyword(): boolean }
  const search = vi.spyOn(parser, 'matchKeyword')
  onTestFinished(() => search.mockRestore())
  const picture = `${'\n'.repeat(100_000)}Bitstream\na stream of words\nstream\nendstream\n`
  const pdf = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R]>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 3 3]>> endobj
4 0 obj <</Length 5 0 R>> stream\n${picture}\r\nendstream endobj
5 0 obj ${picture.length} endobj
trailer <</Root 1 0 R>>`
  const { context } = await openPdf(Buffer.from(pdf))
  const read = context.lookup(PDFRef.of(4)) as PDFRawStream
  expect(read.getContentsString() === picture).toBe(true)
  expect(search.mock.calls.length).toBeLessThan(1000)
})

test.each([
  ['a password', '/Standard'],
  ['a certificate', '/PubSecur'],
])('a document that only %s opens is called encrypted', async (_, method) => {
  const pdf = Buffer.from(await makeFile('locked')).toString('latin1')
  const locked = Buffer.from(pdf.replace('/Standard', method), 'latin1')
  await expect(openPdf(locked)).rejects.toThrow('文件已加密，去除密码后即可打印')
})

test('how a document reads aloud takes no memory', async () => {
  const pdf = await openPdf(
    Buffer.from(`%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R /StructTreeRoot 4 0 R>> endobj
2 0 obj <</Type /Pages /Count 1 /Kids [3 0 R]>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 3 3] /Group <</S /Transparency>>>> endobj
4 0 obj <</Type /StructTreeRoot /K [5 0 R 6 0 R]>> endobj
5 0 obj <</Type /StructElem /S /P /P 4 0 R /K 0 /Pg 3 0 R>> endobj
6 0 obj <</S /Table /P 4 0 R /K 1 /Pg 3 0 R>> endobj
trailer <</Root 1 0 R>>`),
  )
  const kept = pdf.context.enumerateIndirectObjects().map(([{ objectNumber }]) => objectNumber)
  expect(kept).toEqual([1, 2, 3, 4])
})

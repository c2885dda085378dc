import { expect, onTestFinished, test, vi } from 'vitest'
import { openPdf } from './open-pdf'
import { PrintDocument } from './print-document'

test('no part of a document is searched for among all others, which would take minutes with many', async () => {
  const search = vi.spyOn(Array.prototype, 'findIndex')
  onTestFinished(() => search.mockRestore())
  const document = new PrintDocument()
  for (let page = 0; page < 2000; page++) document.addPage({})
  const pdf = await document.save()
  const isListOfParts = (list: unknown) => Array.isArray(list) && list.some((each) => each?.ref)
  expect(search.mock.contexts.filter(isListOfParts)).toHaveLength(0)
  expect((await openPdf(pdf)).getPageCount()).toBe(2000)
})

import { PDFCrossRefStream, type PDFRef } from '@cantoo/pdf-lib'

/** What the library's list of objects keeps to itself. */
interface ObjectList {
  entries: { ref: PDFRef }[]
  appendEntry(entry: { ref: PDFRef }): void
}

/**
 * For the place of each object that it writes the library searches the list of all earlier ones, which takes minutes
 * with a hundred thousand. They come in their order: its place is the end.
 */
const list = PDFCrossRefStream.prototype as unknown as ObjectList
const insert = list.appendEntry
list.appendEntry = function (this: ObjectList, entry) {
  const last = this.entries.at(-1)
  if (last && last.ref.objectNumber > entry.ref.objectNumber) insert.call(this, entry)
  else this.entries.push(entry)
}

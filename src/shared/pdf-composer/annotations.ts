import {
  PDFArray,
  PDFDict,
  PDFName,
  PDFNumber,
  type PDFObject,
  type PDFPage,
  PDFStream,
} from '@cantoo/pdf-lib'
import { boxOf, IDENTITY, type Matrix, surround } from './placement'

const HIDDEN = 2
const PRINT = 4

/** Ties to other pages, which would come along with all that is on them. */
const TIES = ['P', 'Parent', 'Popup', 'IRT', 'A', 'AA', 'Dest', 'PA']

/** What lies on top of a page and prints: stamps, signatures, filled-in fields, notes. */
export function printedAnnotations(page: PDFPage): PDFDict[] {
  const entries = page.node.lookup(PDFName.of('Annots'))
  if (!(entries instanceof PDFArray)) return []
  return entries.asArray().flatMap((entry) => {
    const annotation = page.node.context.lookup(entry)
    if (!(annotation instanceof PDFDict)) return []
    const flags = annotation.lookup(PDFName.of('F'))
    const bits = flags instanceof PDFNumber ? flags.asNumber() : 0
    if (!(bits & PRINT) || bits & HIDDEN) return []
    const free = annotation.clone()
    for (const tie of TIES) free.delete(PDFName.of(tie))
    return [free]
  })
}

/** The picture of an annotation, and the way from there to its place on the page. */
export function appearanceOf(annotation: PDFDict): { picture: PDFObject; at: Matrix } | undefined {
  const place = boxOf(annotation.lookup(PDFName.of('Rect')))
  const looks = annotation.lookupMaybe(PDFName.of('AP'), PDFDict)?.get(PDFName.of('N'))
  const states = annotation.context.lookup(looks)
  const state = annotation.get(PDFName.of('AS'))
  const picture = states instanceof PDFDict && state instanceof PDFName ? states.get(state) : looks
  const drawing = annotation.context.lookup(picture)
  if (!place || !picture || !(drawing instanceof PDFStream)) return

  const own = boxOf(drawing.dict.lookup(PDFName.of('BBox')))
  const matrix = drawing.dict.lookupMaybe(PDFName.of('Matrix'), PDFArray)?.asArray()
  const numbers = matrix?.map((value) => Number(value.toString())) as Matrix | undefined
  const drawn = own && surround(own, numbers ?? IDENTITY)
  if (!drawn?.width || !drawn.height) return
  const x = place.width / drawn.width
  const y = place.height / drawn.height
  return { picture, at: [x, 0, 0, y, place.x - drawn.x * x, place.y - drawn.y * y] }
}

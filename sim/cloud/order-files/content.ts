/*
 * Reads the drawing commands of a PDF page and returns its texts and images in the order they are
 * drawn. `shownOn` collects the page's streams, and `follow` runs through their tokens, keeping
 * the current matrix and a stack of saved ones. It calls itself for a drawing nested in another.
 */
import {
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  PDFName,
  type PDFObject,
  type PDFPage,
  PDFRawStream,
} from '@cantoo/pdf-lib'
import { combine, type Matrix } from './matrix'

/** What a page shows: a piece of text, or an image in a square of side 1, each with its place. */
export type Shown = { at: Matrix } & ({ text: string } | { image: PDFRawStream })

/** Follows a page's drawing as far as the place of its texts and images needs it. */
export function shownOn(page: PDFPage, at: Matrix): Shown[] {
  const { Contents, Resources } = page.node.normalizedEntries()
  const streams = Contents?.asArray().map((entry) => page.node.context.lookup(entry)) ?? []
  // The line break keeps the last word of one stream apart from the first of the next.
  return follow(streams.map(drawingOf).join('\n'), Resources, at)
}

/** Strings, names, brackets and words; comments go. */
const tokens = /%[^\r\n]*|<<|>>|<[\da-f\s]*>|\((?:\\.|[^\\()])*\)|[[\]]|\/?[^\s()<>[\]{}/%]+/gis

function follow(drawing: string, resources: PDFDict, start: Matrix): Shown[] {
  const shown: Shown[] = []
  const saved: Matrix[] = []
  let at = start
  let line = start
  let operands: string[] = []
  // Only the last six operands count, the six numbers of a matrix.
  const numbers = () => operands.slice(-6).map(Number) as Matrix

  const operators: Record<string, () => void> = {
    q: () => saved.push(at),
    Q: () => {
      at = saved.pop() ?? start
    },
    cm: () => {
      at = combine(numbers(), at)
    },
    BT: () => {
      line = at
    },
    Tm: () => {
      // Replaces the matrix of the text instead of adding to it, so two `Tm` in a row don't pile
      // up.
      line = combine(numbers(), at)
    },
    Tj: () => shown.push({ at: line, text: plainText(operands.at(-1) ?? '') }),
    Do: () => {
      const name = PDFName.of(operands.at(-1)?.slice(1) ?? '')
      const object = resources.lookupMaybe(PDFName.of('XObject'), PDFDict)?.lookup(name)
      if (!(object instanceof PDFRawStream)) return
      if (object.dict.lookup(PDFName.of('Subtype')) === PDFName.of('Image')) {
        shown.push({ at, image: object })
        return
      }
      const own = object.dict.lookupMaybe(PDFName.of('Matrix'), PDFArray)
      const matrix = own?.asArray().map((entry) => Number(entry.toString())) as Matrix | undefined
      const inner = object.dict.lookupMaybe(PDFName.of('Resources'), PDFDict) ?? resources
      // The nested drawing has a stack of its own, so a `q` left open in it can't disturb this
      // one.
      shown.push(...follow(drawingOf(object), inner, matrix ? combine(matrix, at) : at))
    },
  }
  for (const [token] of drawing.matchAll(tokens)) {
    if (Object.hasOwn(operators, token)) operators[token]?.()
    // Any operator uses up its operands, even one that isn't followed here. Names begin with a
    // slash and so remain operands.
    if (/^[a-z'"*]+\d?$/i.test(token)) operands = []
    else operands.push(token)
  }
  return shown
}

const drawingOf = (stream: PDFObject | undefined) =>
  stream instanceof PDFRawStream
    ? Buffer.from(decodePDFRawStream(stream).decode()).toString('latin1')
    : ''

const plainText = (string: string) =>
  string.startsWith('<')
    ? Buffer.from(string.replace(/[<>\s]/g, ''), 'hex').toString('latin1')
    : string.slice(1, -1)

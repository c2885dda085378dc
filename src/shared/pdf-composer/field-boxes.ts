import {
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFString,
} from '@cantoo/pdf-lib'
import { boxOf, type Matrix, numberOf, surround } from './placement'

const name = PDFName.of

/**
 * Some programs fill in a form without drawing what they have written. The viewer does that then, with letters of its
 * own: no font in the document may have them, least of all Chinese ones.
 */
export function isDrawnByViewer(annotation: PDFDict): boolean {
  const looks = annotation.lookup(name('AP'))
  const isDrawn = looks instanceof PDFDict && looks.has(name('N'))
  return annotation.get(name('Subtype')) === name('Widget') && !isDrawn
}

/** The box of such a field on a sheet that shows its page smaller, or turned. */
export function placeField(field: PDFDict, at: Matrix): PDFDict {
  const place = boxOf(field.lookup(name('Rect')))
  if (!place) return field
  const [a, b] = at
  const scale = Math.hypot(a, b)
  const turn = Math.round((Math.atan2(b, a) * 180) / Math.PI)
  const { x, y, width, height } = surround(place, at)
  const placed = field.clone()
  const set = (entry: string, value: unknown) =>
    placed.set(name(entry), field.context.obj(value as never))
  set('Rect', [x, y, x + width, y + height])
  set('DA', PDFString.of(scaleLetters(textOf(field.lookup(name('DA'))), scale)))
  set('BS', withEntry(field, 'BS', 'W', borderOf(field) * scale))
  const upright = numberIn(field.lookup(name('MK')), 'R') ?? 0
  set('MK', withEntry(field, 'MK', 'R', (upright + turn + 360) % 360))
  return placed
}

/** Where none are named, viewers take these. */
const LETTERS = '/Helv 12 Tf 0 g'

const textOf = (text: PDFObject | undefined) =>
  text instanceof PDFString || text instanceof PDFHexString ? text.decodeText() : LETTERS

/** Size 0 fits the box by itself. */
const scaleLetters = (letters: string, scale: number) =>
  letters.replace(/([\d.]+)(?=\s+Tf\b)/, (size) => (Number(size) * scale).toFixed(3))

function borderOf(field: PDFDict): number {
  const old = field.lookup(name('Border'))
  const width = old instanceof PDFArray ? numberOf(old.lookup(2)) : undefined
  return numberIn(field.lookup(name('BS')), 'W') ?? width ?? 1
}

const numberIn = (entries: PDFObject | undefined, entry: string) =>
  entries instanceof PDFDict ? numberOf(entries.lookup(name(entry))) : undefined

function withEntry(field: PDFDict, of: string, entry: string, value: number): PDFDict {
  const entries = field.lookup(name(of))
  const changed = entries instanceof PDFDict ? entries.clone() : field.context.obj({})
  changed.set(name(entry), PDFNumber.of(value))
  return changed
}

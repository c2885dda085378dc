import { PDFArray, PDFNumber, type PDFObject } from '@cantoo/pdf-lib'
import type { Size } from './sheets'

export interface Box extends Size {
  x: number
  y: number
}

/** x' = a·x + c·y + e, y' = b·x + d·y + f, as PDF writes it. */
export type Matrix = [a: number, b: number, c: number, d: number, e: number, f: number]

export const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0]

/** Enlarges first, then moves. */
export function scaleAndMove(matrix: Matrix, scale: number, x: number, y: number): Matrix {
  const [a, b, c, d, e, f] = matrix.map((value) => value * scale) as Matrix
  return [a, b, c, d, e + x, f + y]
}

/** What of a page is seen, turned clockwise as the page asks for, its lower left corner at 0, 0. */
export function upright(box: Box, turn: number): { matrix: Matrix; size: Size } {
  const { x, y, width, height } = box
  const onItsSide = { width: height, height: width }
  if (turn === 90) return { matrix: [0, -1, 1, 0, -y, x + width], size: onItsSide }
  if (turn === 180) return { matrix: [-1, 0, 0, -1, x + width, y + height], size: box }
  if (turn === 270) return { matrix: [0, 1, -1, 0, y + height, -x], size: onItsSide }
  return { matrix: [1, 0, 0, 1, -x, -y], size: box }
}

/** The smallest upright box around a box that the matrix moved. */
export function surround({ x, y, width, height }: Box, [a, b, c, d, e, f]: Matrix): Box {
  const corners = [x, x + width].flatMap((px) => [y, y + height].map((py) => ({ px, py })))
  return boxAround(
    corners.map(({ px, py }) => a * px + c * py + e),
    corners.map(({ px, py }) => b * px + d * py + f),
  )
}

/** A rectangle as a document names it; nothing of one that makes no sense, which viewers pass over. */
export function boxOf(rectangle: PDFObject | undefined): Box | undefined {
  if (!(rectangle instanceof PDFArray)) return
  const [left, bottom, right, top] = numbersOf(rectangle, 4)
  if (left === undefined || bottom === undefined || right === undefined || top === undefined) return
  return boxAround([left, right], [bottom, top])
}

/** No more than are wanted: what is to harm can have a million, and be asked for on each page. */
export const numbersOf = (list: PDFArray, count: number): (number | undefined)[] =>
  Array.from({ length: count }, (_, at) => numberOf(list.lookup(at)))

export const numberOf = (value: PDFObject | undefined): number | undefined =>
  value instanceof PDFNumber ? value.asNumber() : undefined

function boxAround(xs: number[], ys: number[]): Box {
  const x = Math.min(...xs)
  const y = Math.min(...ys)
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y }
}

/** What two boxes have in common; nothing when they do not meet. */
export function overlap(one: Box, other: Box): Box | undefined {
  const x = Math.max(one.x, other.x)
  const y = Math.max(one.y, other.y)
  const width = Math.min(one.x + one.width, other.x + other.width) - x
  const height = Math.min(one.y + one.height, other.y + other.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}

/** An operation that draws the named picture through the matrix. */
export const draw = (name: string, matrix: Matrix) =>
  // PDF knows no exponents.
  `q ${matrix.map((value) => Number(value.toFixed(6))).join(' ')} cm /${name} Do Q`

/** x' = a·x + c·y + e, y' = b·x + d·y + f, as PDF writes it. */
export type Matrix = [a: number, b: number, c: number, d: number, e: number, f: number]

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** First `inner`, then `outer`. */
export const combine = (inner: Matrix, outer: Matrix): Matrix => {
  const [a, b, c, d, e, f] = inner
  const [A, B, C, D, E, F] = outer
  return [
    a * A + b * C,
    a * B + b * D,
    c * A + d * C,
    c * B + d * D,
    e * A + f * C + E,
    e * B + f * D + F,
  ]
}

export const place = ([a, b, c, d, e, f]: Matrix, x: number, y: number) => ({
  x: a * x + c * y + e,
  y: b * x + d * y + f,
})

/**
 * From a page's own coordinates to the sheet as it lies before the reader, lower left corner at 0, 0:
 * a page can show a part of itself only, turned clockwise by its rotation mark.
 */
export function toReader({ x, y, width, height }: Box, turn: number): Matrix {
  if (turn === 90) return [0, -1, 1, 0, -y, x + width]
  if (turn === 180) return [-1, 0, 0, -1, x + width, y + height]
  if (turn === 270) return [0, 1, -1, 0, y + height, -x]
  return [1, 0, 0, 1, -x, -y]
}

/** The way back, from the reader's coordinates to the page's own. */
export function fromReader(box: Box, turn: number): Matrix {
  const [a, b, c, d, e, f] = toReader(box, turn)
  // Turned by quarters only, the matrix without its shift is undone by its own transpose.
  return [a, c, b, d, -(a * e + b * f), -(c * e + d * f)]
}

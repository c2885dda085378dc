import type { FileLabel } from './label'

export type Colour = [red: number, green: number, blue: number]

/** A picture of coarse cells, from which the encoders make image files. */
export interface Picture {
  width: number
  height: number
  colour(x: number, y: number): Colour
}

/** Rows of each digit, three cells wide, the highest bit on the left. */
const digits = [
  [7, 5, 5, 5, 7],
  [2, 6, 2, 2, 7],
  [7, 1, 7, 4, 7],
  [7, 1, 7, 1, 7],
  [5, 5, 7, 1, 1],
  [7, 4, 7, 1, 7],
  [7, 4, 7, 5, 7],
  [7, 1, 1, 1, 1],
  [7, 5, 7, 5, 7],
  [7, 5, 7, 1, 7],
]
const hyphen = [0, 0, 7, 0, 0]

/** A sun over a hill with the order and the number of its file in the sky. */
export function landscape({ order, file }: FileLabel, width: number, height: number): Picture {
  const text = `${order.replace(/\D/g, '').slice(-8)}-${file}`
  const size = Math.max(1, Math.floor(width / (text.length * 4 + 4)))
  const isInk = (x: number, y: number) => {
    const column = Math.floor(x / size) - 2
    const row = Math.floor(y / size) - 2
    const glyph =
      text[Math.floor(column / 4)] === '-' ? hyphen : digits[Number(text[Math.floor(column / 4)])]
    return column >= 0 && column % 4 < 3 && Boolean((glyph?.[row] ?? 0) & (4 >> (column % 4)))
  }
  return {
    width,
    height,
    colour(x, y) {
      if (isInk(x, y)) return [20, 30, 60]
      if (y > height * (0.75 + 0.1 * Math.sin((6 * x) / width))) return [64, 122, 72]
      if (Math.hypot(x - width * 0.75, y - height * 0.5) < height / 8) return [255, 214, 92]
      return [120 + Math.floor((60 * y) / height), 180, 235]
    },
  }
}

/** The picture as a camera stores it that was held upright: a quarter turn anticlockwise. */
export const onItsSide = ({ width, height, colour }: Picture): Picture => ({
  width: height,
  height: width,
  colour: (x, y) => colour(width - 1 - y, x),
})

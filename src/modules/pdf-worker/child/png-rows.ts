import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { constants, createDeflate, createInflate } from 'node:zlib'

/** The pixels of a PNG that is not interlaced, still packed. */
export interface PackedPixels {
  height: number
  /** bytes that a row takes */
  rowLength: number
  packed: Buffer[]
}

/** The bytes of a pixel that is partly see-through, whose last number says how much. */
export interface PixelForm {
  colours: number
  /** of one number */
  bytes: number
}

/** A row with the number of its filter ahead. Never more than was announced: a few kilobytes can hold gigabytes. */
async function* rowsOf({ height, rowLength, packed }: PackedPixels): AsyncGenerator<Buffer> {
  let rest = Buffer.alloc(0)
  for await (const part of Readable.from(packed).pipe(createInflate({ chunkSize: 2 ** 20 }))) {
    rest = rest.length ? Buffer.concat([rest, part]) : part
    for (; rest.length > rowLength; rest = rest.subarray(rowLength + 1)) {
      if ((rest[0] ?? 0) >= PREDICTIONS.length) throw new Error('图片内容已损坏')
      yield rest.subarray(0, rowLength + 1)
      if (--height === 0) return
    }
  }
  throw new Error('图片内容与其尺寸不符')
}

/** Fails when some are missing. */
export async function checkRows(pixels: PackedPixels): Promise<void> {
  for await (const _row of rowsOf(pixels));
}

/** The pixels as they look on white paper, packed anew: a byte for each colour, and no filters. */
export async function layOnPaper(pixels: PackedPixels, form: PixelForm): Promise<Buffer> {
  const parts: Buffer[] = []
  const fast = createDeflate({ level: constants.Z_BEST_SPEED })
  await pipeline(flatRows(pixels, form), fast, async (packed) => {
    for await (const part of packed) parts.push(part)
  })
  return Buffer.concat(parts)
}

async function* flatRows(pixels: PackedPixels, form: PixelForm) {
  let above: Uint8Array = Buffer.alloc(pixels.rowLength)
  for await (const row of rowsOf(pixels)) {
    const values = row.subarray(1)
    removeFilter(row[0] ?? 0, values, above, (form.colours + 1) * form.bytes)
    yield blendWithWhite(values, form)
    above = values
  }
}

/** How a filter guesses a byte from those to its left, above it, and between the two. */
const PREDICTIONS: ((left: number, up: number, corner: number) => number)[] = [
  () => 0,
  (left) => left,
  (_left, up) => up,
  (left, up) => (left + up) >> 1,
  (left, up, corner) => {
    const toLeft = Math.abs(up - corner)
    const toUp = Math.abs(left - corner)
    const toCorner = Math.abs(left + up - 2 * corner)
    if (toLeft <= toUp && toLeft <= toCorner) return left
    return toUp <= toCorner ? up : corner
  },
]

/** What is stored of each byte is its distance from the guess. */
function removeFilter(filter: number, values: Uint8Array, above: Uint8Array, step: number) {
  const predict = PREDICTIONS[filter]
  if (!filter || !predict) return
  for (let at = 0; at < values.length; at++) {
    const left = at < step ? 0 : (values[at - step] ?? 0)
    const corner = at < step ? 0 : (above[at - step] ?? 0)
    values[at] = (values[at] ?? 0) + predict(left, above[at] ?? 0, corner)
  }
}

function blendWithWhite(values: Uint8Array, { colours, bytes }: PixelForm): Buffer {
  const step = (colours + 1) * bytes
  const flat = Buffer.alloc((values.length / step) * colours)
  let to = 0
  for (let from = 0; from < values.length; from += step) {
    const opacity = values[from + colours * bytes] ?? 0
    for (let colour = 0; colour < colours; colour++) {
      flat[to++] = onWhite(values[from + colour * bytes] ?? 0, opacity)
    }
  }
  return flat
}

/** How a colour looks through which the paper shines. */
export const onWhite = (value: number, opacity: number) =>
  Math.round(255 - ((255 - value) * opacity) / 255)

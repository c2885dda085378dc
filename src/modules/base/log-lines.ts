import fs from 'node:fs'

/**
 * The lines of a day file in batches of 64 KB, each read only when the one before is done: in between,
 * the program does its other work. A missing or unreadable file has none.
 */
export async function* readLineBatches(file: string): AsyncGenerator<string[]> {
  let begun = ''
  try {
    const pieces = fs.createReadStream(file, 'utf8')
    for await (const piece of pieces as AsyncIterable<string>) {
      const end = piece.lastIndexOf('\n')
      if (end >= 0) yield (begun + piece.slice(0, end)).split('\n')
      begun = end >= 0 ? piece.slice(end + 1) : begun + piece
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
      console.error('[LocalLogger] A day file cannot be read:', error)
  }
  if (begun) yield [begun]
}

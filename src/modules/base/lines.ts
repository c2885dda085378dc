import type { Readable } from 'node:stream'

/** Hands over each line of a UTF-8 text as soon as it is whole, trimmed; empty ones are left out. */
export function followLines(stream: Readable | null, onLine: (line: string) => void): void {
  let rest = ''
  // The stream keeps the half of a character until the other half has come.
  stream?.setEncoding('utf8').on('data', (text: string) => {
    const lines = `${rest}${text}`.split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) if (line.trim()) onLine(line.trim())
  })
}

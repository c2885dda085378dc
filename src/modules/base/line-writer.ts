import fs from 'node:fs'
import path from 'node:path'

/** Whoever holds a file, such as a virus scanner, has mostly let go of it by then. */
const SECOND_TRY_MS = 100

/**
 * Appends lines to files without holding up its callers. Lines that come while a write is under way
 * wait and go into the next one together, so a burst costs a few writes and keeps its order.
 */
export class LineWriter {
  private waiting = new Map<string, string[]>()
  private writing = false
  private written = Promise.resolve()
  /** files that are known to end with a whole line */
  private readonly whole = new Set<string>()

  constructor(private readonly onFailure: (error: unknown) => void) {}

  write(file: string, line: string): void {
    const lines = this.waiting.get(file)
    if (lines) lines.push(line)
    else this.waiting.set(file, [line])
    if (!this.writing) this.written = this.writeWaiting()
  }

  /** Completes when no line waits any more, and never fails. */
  flush(): Promise<void> {
    return this.written
  }

  private async writeWaiting() {
    this.writing = true
    while (this.waiting.size) {
      const taken = this.waiting
      this.waiting = new Map()
      for (const [file, lines] of taken) {
        const text = lines.join('')
        await this.append(file, text)
          .catch(() => this.appendAgain(file, text))
          .catch(this.onFailure)
      }
    }
    this.writing = false
  }

  /** A power cut or a failed write may have left half a line, which must not swallow the next one. */
  private async append(file: string, text: string) {
    const isWhole = this.whole.delete(file)
    await fs.promises.appendFile(file, isWhole ? text : `\n${text}`)
    this.whole.add(file)
  }

  private async appendAgain(file: string, text: string) {
    await new Promise((resolve) => setTimeout(resolve, SECOND_TRY_MS))
    await fs.promises.mkdir(path.dirname(file), { recursive: true })
    await this.append(file, text)
  }
}

import fs from 'node:fs'

/**
 * Appends lines to files without holding up its callers. Lines that come while a write is under way
 * wait and go into the next one together, so a burst costs a few writes and keeps its order.
 */
export class LineWriter {
  private waiting = new Map<string, string[]>()
  private writing = false
  private written = Promise.resolve()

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
        await fs.promises.appendFile(file, lines.join('')).catch(this.onFailure)
      }
    }
    this.writing = false
  }
}

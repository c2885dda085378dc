import fs from 'node:fs'
import path from 'node:path'
import { vi } from 'vitest'

interface StoredFile {
  text: string
  /** on the platters, not only in the system's memory */
  flushed: boolean
  ino: number
}

/** What happens at one step of the disk: it fails, from then on all fail, it is slow, the power goes. */
export type Fault = 'fails' | 'fails from now on' | 'is slow' | 'loses power'

/**
 * Stands under `fs` for one folder, for tests. A write takes three steps, as on a real disk: half of the
 * text, the rest, the flush. What was not flushed comes back as zeros after a power cut.
 */
export class MemoryDisk {
  readonly files = new Map<string, StoredFile>()
  steps = 0
  private fault: { at: number; kind: Fault } | undefined
  /** sees the disk as any other program would, after each step */
  onStep = () => {}
  private hasPower = true
  private heldUntil = 0
  private written = 0

  constructor(private readonly folder: string) {
    const { promises } = fs
    this.stand(fs, 'existsSync', (file) => this.files.has(file))
    this.stand(fs, 'statSync', (file) => this.files.get(file))
    this.stand(fs, 'readFileSync', (file) => this.read(file))
    this.stand(fs, 'renameSync', (from, to) => this.move(from, to))
    this.stand(fs, 'copyFileSync', (from, to) => this.write(to, this.read(from), true))
    this.stand(fs, 'writeFileSync', (file, text) => this.write(file, text, true))
    this.stand(fs, 'rmSync', (file) => void this.files.delete(file))
    this.stand(promises, 'rm', async (file) => void this.files.delete(file))
    this.stand(promises, 'rename', async (from, to) => {
      await this.step()
      if (Date.now() < this.heldUntil) throw failure('EBUSY')
      this.move(from, to)
      this.onStep()
    })
    this.stand(promises, 'writeFile', async (file, text, { flush } = { flush: false }) => {
      for (const part of [text.slice(0, text.length / 2), text]) {
        await this.step()
        this.write(file, part, false)
        this.onStep()
      }
      if (!flush) return
      await this.step()
      this.write(file, text, true)
    })
  }

  read(file: string) {
    const stored = this.files.get(file)
    if (!stored) throw failure('ENOENT')
    return stored.text
  }

  write(file: string, text: string, flushed = true) {
    this.files.set(file, { text, flushed, ino: ++this.written })
  }

  names() {
    return [...this.files.keys()].map((file) => path.basename(file))
  }

  /** An empty disk, with a fault that is to come. */
  format(fault?: { at: number; kind: Fault }) {
    this.files.clear()
    this.steps = 0
    this.fault = fault
  }

  /** Another program has the files open and lets nobody replace them. */
  holdUntil(time: number) {
    this.heldUntil = time
  }

  /** The computer starts again with what the disk has kept. */
  restart() {
    this.hasPower = true
    this.fault = undefined
    for (const file of this.files.values()) {
      if (!file.flushed) file.text = '\0'.repeat(file.text.length)
    }
  }

  private move(from: string, to: string) {
    const stored = this.files.get(from)
    if (!stored) throw failure('ENOENT')
    this.files.set(to, stored)
    this.files.delete(from)
  }

  private async step() {
    this.steps++
    const { at, kind } = this.fault ?? { at: Infinity, kind: 'fails' }
    if (kind === 'loses power' && this.steps === at) this.hasPower = false
    if (!this.hasPower) await new Promise(() => {})
    if (this.steps === at || (this.steps > at && kind === 'fails from now on')) {
      if (kind === 'is slow') await new Promise((resolve) => setTimeout(resolve, 500))
      else throw failure('ENOSPC')
    }
  }

  // biome-ignore lint/suspicious/noExplicitAny: stands in for functions of many signatures
  private stand(target: any, name: string, instead: (...args: any[]) => unknown) {
    const real = target[name]
    // biome-ignore lint/suspicious/noExplicitAny: as above
    vi.spyOn(target, name).mockImplementation((...args: any[]) =>
      path.dirname(String(args[0])) === this.folder ? instead(...args) : real.apply(target, args),
    )
  }
}

const failure = (code: string) => Object.assign(new Error(`${code}: refused`), { code })

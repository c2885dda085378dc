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
 * text, the rest, the flush. After a power cut what was not flushed comes back as zeros, and a rename is
 * undone unless a file was flushed by its name after it.
 */
export class MemoryDisk {
  readonly files = new Map<string, StoredFile>()
  steps = 0
  private faults: { at: number; kind: Fault }[] = []
  /** sees the disk as any other program would, after each step */
  onStep = () => {}
  onPowerLoss = () => {}
  /** until somebody makes room: every step fails */
  isFull = false
  /** what a power cut has left */
  private remains: Map<string, StoredFile> | undefined
  private unflushedRenames: { from: string; to: string; replaced: StoredFile | undefined }[] = []
  private readonly held = new Map<string, number>()
  private readonly opened = new Map<number, { file: string; flags: string }>()
  private written = 0
  private lastStep = Infinity

  constructor(
    private readonly folder: string,
    /** by which other programs hold files */
    private readonly clock = () => Date.now(),
  ) {
    const { promises } = fs
    const { stand } = this
    stand(fs, 'existsSync', (file) => this.files.has(file))
    stand(fs, 'statSync', (file) => this.files.get(file))
    stand(fs, 'readFileSync', (file, encoding) => {
      this.refuseIfHeld(file)
      return encoding ? this.read(file) : Buffer.from(this.read(file))
    })
    stand(fs, 'renameSync', (from, to) => this.move(from, to))
    stand(fs, 'copyFileSync', (from, to) => this.write(to, this.read(from)))
    stand(fs, 'writeFileSync', (file, text) => this.write(file, text))
    stand(fs, 'rmSync', (file) => void this.files.delete(file))
    stand(fs, 'openSync', (file, flags) => this.open(file, flags))
    stand(fs, 'fsyncSync', (descriptor) => this.flush(descriptor))
    stand(fs, 'closeSync', (descriptor) => void this.opened.delete(descriptor))
    stand(promises, 'rm', async (file) => void this.files.delete(file))
    stand(promises, 'rename', async (from, to) => {
      await this.step()
      this.move(from, to)
      this.onStep()
    })
    stand(promises, 'open', async (file, flags) => {
      const descriptor = this.open(file, flags)
      return {
        sync: async () => {
          await this.step()
          this.flush(descriptor)
          this.onStep()
        },
        close: async () => void this.opened.delete(descriptor),
      }
    })
    stand(promises, 'writeFile', async (file, text, { flush } = { flush: false }) => {
      for (const part of [text.slice(0, text.length / 2), text]) {
        await this.step()
        this.write(file, part, false)
        this.onStep()
      }
      if (!flush) return
      await this.step()
      this.write(file, text)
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

  /** An empty disk, with faults that are to come. */
  format(...faults: { at: number; kind: Fault }[]) {
    this.held.clear()
    this.remains = new Map()
    this.restart(...faults)
  }

  /** Another program has the files open until then: nobody else reads, replaces or flushes them. */
  holdUntil(time: number, ...files: string[]) {
    for (const file of files.length ? files : this.files.keys()) this.held.set(file, time)
  }

  /** What a program writes just now, it has to write once more later. */
  get refusesWrites() {
    return this.isFull || [...this.held.values()].some((time) => this.clock() < time)
  }

  /** The system ends the program: the step under way still ends, and no other begins. */
  endProgram() {
    this.lastStep = this.steps
  }

  /** It starts again on the same computer. */
  startProgram() {
    this.lastStep = Infinity
  }

  /** The computer starts again with what the disk has kept, and with new faults. */
  restart(...faults: { at: number; kind: Fault }[]) {
    this.losePower()
    this.files.clear()
    for (const [file, stored] of this.remains ?? []) this.files.set(file, stored)
    this.unflushedRenames = []
    this.remains = undefined
    this.steps = 0
    this.lastStep = Infinity
    this.isFull = false
    this.faults = faults
  }

  get hasPower() {
    return !this.remains
  }

  private losePower() {
    if (this.remains) return
    this.onPowerLoss()
    const remains = new Map(this.files)
    for (const { from, to, replaced } of this.unflushedRenames.reverse()) {
      const moved = remains.get(to)
      if (moved) remains.set(from, moved)
      if (replaced) remains.set(to, replaced)
      else remains.delete(to)
    }
    for (const [file, stored] of remains) {
      if (stored.flushed) continue
      remains.set(file, { ...stored, text: '\0'.repeat(stored.text.length) })
    }
    this.remains = remains
  }

  private move(from: string, to: string) {
    this.refuseIfHeld(from)
    this.refuseIfHeld(to)
    const stored = this.files.get(from)
    if (!stored) throw failure('ENOENT')
    this.unflushedRenames.push({ from, to, replaced: this.files.get(to) })
    this.files.set(to, stored)
    this.files.delete(from)
  }

  private open(file: string, flags: string) {
    this.refuseIfHeld(file)
    this.read(file)
    // No real descriptor is that high.
    const descriptor = 1e9 + ++this.written
    this.opened.set(descriptor, { file, flags })
    return descriptor
  }

  private flush(descriptor: number) {
    const { file, flags } = this.opened.get(descriptor) ?? { file: '', flags: '' }
    // As Windows does.
    if (flags === 'r') throw failure('EPERM')
    const stored = this.files.get(file)
    if (stored) stored.flushed = true
    this.unflushedRenames = []
  }

  private refuseIfHeld(file: string) {
    if (this.clock() < (this.held.get(file) ?? 0)) throw failure('EBUSY')
  }

  private async step() {
    this.steps++
    if (this.steps > this.lastStep) await new Promise(() => {})
    const met = this.faults
      .filter(
        ({ at, kind }) => at === this.steps || (at < this.steps && kind === 'fails from now on'),
      )
      .map(({ kind }) => kind)
    if (met.includes('loses power')) this.losePower()
    if (met.includes('is slow')) await new Promise((resolve) => setTimeout(resolve, 500))
    if (this.remains) await new Promise(() => {})
    if (this.isFull || met.some((kind) => kind.startsWith('fails'))) throw failure('ENOSPC')
  }

  // biome-ignore lint/suspicious/noExplicitAny: stands in for functions of many signatures
  private readonly stand = (target: any, name: string, instead: (...args: any[]) => unknown) => {
    const real = target[name]
    // biome-ignore lint/suspicious/noExplicitAny: as above
    vi.spyOn(target, name).mockImplementation((...args: any[]) =>
      this.opened.has(args[0]) || path.dirname(String(args[0])) === this.folder
        ? instead(...args)
        : real.apply(target, args),
    )
  }
}

const failure = (code: string) => Object.assign(new Error(`${code}: refused`), { code })

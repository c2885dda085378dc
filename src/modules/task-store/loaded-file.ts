import fs from 'node:fs'
import {
  type JsonReading,
  readJsonFile,
  setAsideDamagedFile,
  tryToReadJson,
} from '../../shared/state-file'
import { CoalescedFile } from '../base/coalesced-file'
import { keepOddFile, report } from './stored-content'

/** `whole`: nothing had to be left out; `asStored`: the file need not be written anew. */
export interface Taken {
  whole: boolean
  asStored: boolean
}

/** A state file that memory can also be loaded from, without losing a change on either side. */
export abstract class LoadedFile extends CoalescedFile {
  /** Others have held the file since the start: nobody has seen what is in it. */
  isUnread = false
  /** tells the file that memory was last in step with from one that others have written */
  private known: string | undefined

  /** Replaces memory by what the file holds. */
  protected abstract takeOver(value: unknown): Taken

  /**
   * Memory takes over what others have written. It stays when it is ahead of the file, and also when the
   * file is as this store left it: tasks in print are changed in place before they are written.
   */
  load() {
    this.loadWith(readJsonFile)
  }

  /** The same without waiting for a program that holds the file. */
  loadAtOnce() {
    this.loadWith((path) => {
      try {
        return tryToReadJson(path)
      } catch (error) {
        return { state: 'locked', error: error as Error }
      }
    })
  }

  /** Goes on without a file that nobody can read; it stays beside, under another name. */
  giveUp() {
    if (!this.path) return
    const aside = setAsideDamagedFile(this.path)
    report(aside.damage)
    if (aside.success) this.isUnread = false
  }

  protected override async write(path: string, text?: string) {
    await super.write(path, text)
    this.known = identify(path)
  }

  protected override writeAtOnce(path: string, text?: string) {
    super.writeAtOnce(path, text)
    this.known = identify(path)
  }

  private loadWith(read: (path: string) => JsonReading) {
    if (!this.path || this.isUnsaved) return
    const found = identify(this.path)
    if (found === this.known && !this.isUnread) return
    const reading = read(this.path)
    if (reading.state === 'locked') return this.noteLock(reading.error)
    this.isUnread = false
    this.accept(reading, this.path)
    this.known = found
  }

  private noteLock(error: Error) {
    // Memory that was in step with the file already knows what is in it.
    if (this.known || this.isUnread) return
    this.isUnread = true
    report(`${this.path}:`, error)
  }

  private accept(reading: ReturnType<typeof tryToReadJson>, path: string) {
    if (reading.state === 'read') {
      if (!reading.value) return
      const { whole, asStored } = this.takeOver(reading.value)
      if (!whole) keepOddFile(path)
      if (!asStored) this.noteChange()
      return
    }
    if (reading.state === 'damaged') report(setAsideDamagedFile(path).damage)
    // The file that memory was in step with is gone, so memory is the only copy.
    if (this.known) this.noteChange()
  }
}

/** Every whole write makes a new file. */
function identify(path: string) {
  try {
    const found = fs.statSync(path, { throwIfNoEntry: false })
    return found && [found.ino, found.mtimeMs, found.size].join()
  } catch {
    return undefined
  }
}

import fs from 'node:fs'
import { CoalescedFile } from '../coalesced-file'
import { LOG_ACTIONS } from '../log-actions'
import { logError } from '../log-helpers'
import { setAsideDamagedFile } from '../state-file'
import { keepOddFile, readStateFile, type StoredLists } from './stored-content'

/** The lists in memory that a file stands for. */
export interface MemoryOf<Lists> {
  get: () => Lists
  set: (lists: Lists) => void
  read: (value: unknown, present: Lists) => StoredLists<Lists>
  /** what is stored and what came since, each entry once */
  join: (stored: Lists, since: Lists) => Lists
  text: () => string
}

/** A state file that memory can also be loaded from, without losing a change on either side. */
export class ReloadableFile<Lists> extends CoalescedFile {
  /** The file exists, but nobody has seen what is in it. */
  private unread = false
  /** tells the file that memory was last in step with from one that others have written */
  private known: string | undefined

  constructor(
    path: string | null,
    private readonly memory: MemoryOf<Lists>,
  ) {
    super(path, memory.text)
  }

  /**
   * Memory takes over what others have written. It stays when it is ahead of the file, and also when the
   * file is as this store left it: tasks in print are changed in place before they are written.
   */
  load() {
    if (!this.path || this.isUnsaved) return
    try {
      const found = identify(this.path)
      if (found === this.known) return
      const value = readStateFile(this.path)
      this.takeOver(value, this.path)
      // The file that memory was in step with is gone or set aside, so memory is the only copy.
      if (value === undefined && this.known) this.noteChange()
      this.known = found
      this.unread = false
    } catch (error) {
      // Memory that was in step with the file already knows what is in it.
      this.unread = !this.known
      logError(LOG_ACTIONS.QUEUE_IO_ERROR, `[UnifiedQueueManager] ${this.path}:`, error)
    }
  }

  protected override async write(path: string) {
    if (this.unread) this.joinUnread(path)
    await super.write(path)
    try {
      this.known = identify(path)
    } catch {
      this.known = undefined
    }
  }

  /** A file that could not be read at the start must not be replaced unseen. */
  private joinUnread(path: string) {
    const since = this.memory.get()
    try {
      this.takeOver(readStateFile(path), path)
      this.memory.set(this.memory.join(this.memory.get(), since))
    } catch {
      const aside = setAsideDamagedFile(path)
      if (!aside.success) throw new Error(aside.damage)
    }
    this.unread = false
  }

  private takeOver(value: unknown, path: string) {
    if (!value) return
    const { lists, whole, asStored } = this.memory.read(value, this.memory.get())
    if (!whole) keepOddFile(path)
    this.memory.set(lists)
    if (!asStored) this.noteChange()
  }
}

/** Every whole write makes a new file. */
function identify(path: string) {
  const found = fs.statSync(path, { throwIfNoEntry: false })
  return found && [found.ino, found.mtimeMs, found.size].join()
}

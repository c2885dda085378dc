import { LOG_ACTIONS } from '../log-actions'
import { logError } from '../log-helpers'
import { setAsideDamagedFile } from '../state-file'
import { CoalescedFile } from './coalesced-file'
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

  constructor(
    path: string | null,
    private readonly memory: MemoryOf<Lists>,
  ) {
    super(path, memory.text)
  }

  /** Memory takes over what the file holds, unless memory is ahead of it. */
  load() {
    if (!this.path || this.isUnsaved) return
    try {
      this.takeOver(readStateFile(this.path), this.path)
      this.unread = false
    } catch (error) {
      this.unread = true
      logError(LOG_ACTIONS.QUEUE_IO_ERROR, `[UnifiedQueueManager] ${this.path}:`, error)
    }
  }

  /** A file that could not be read at the start must not be replaced unseen. */
  protected override beforeWrite() {
    if (!this.path || !this.unread) return
    const since = this.memory.get()
    try {
      this.takeOver(readStateFile(this.path), this.path)
      this.memory.set(this.memory.join(this.memory.get(), since))
    } catch {
      const aside = setAsideDamagedFile(this.path)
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

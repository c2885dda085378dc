import type { PrintTask } from '../../shared/records/print-task'
import type { RecordType } from '../../shared/records/queue-data'
import { LoadedFile, type Taken } from './loaded-file'

/** An entry as one of the two files holds it; records stand in a list. */
export interface Held {
  entry: PrintTask
  list?: RecordType
}

/** What memory holds of one file. */
export interface Lists {
  /** Thousands of entries are visited at every change, so nothing is made for each of them. */
  visit: (each: (entry: PrintTask, list?: RecordType) => void) => void
  /** the file's text, with entries that memory has given away already */
  text: (kept: Held[]) => string
  takeOver: (value: unknown) => Taken
}

/** Entries by their id, with the time at which they were last archived. */
type Copies = Map<string, number>

/**
 * The file of the queue or of the records. An entry that moves to the partner stays in this file until a
 * write of the other has succeeded, so that a stop at any moment leaves it in both, never in neither.
 */
export class TaskFile extends LoadedFile {
  partner: TaskFile = this
  /** gone from memory, but the partner's file is not written yet */
  private readonly kept = new Map<string, Held>()
  /** After a failed write nobody knows which text is there: then these two differ. */
  private surelyStored: Copies = new Map()
  private maybeStored: Copies = new Map()
  private earlier: Promise<void> | undefined

  constructor(
    path: string | null,
    private readonly lists: Lists,
  ) {
    super(path, () => lists.text([]))
  }

  /** Memory has given the entry away. The next write of the partner lets go of it. */
  keep(held: Held) {
    this.kept.set(held.entry.id, held)
  }

  /** What memory holds here again needs no keeping. */
  letGoOfOwn() {
    if (this.kept.size) this.lists.visit(({ id }) => this.kept.delete(id))
  }

  letGo(id: string) {
    this.kept.delete(id)
    this.noteChange()
  }

  idsInMemory() {
    const ids = new Set<string>()
    this.lists.visit(({ id }) => ids.add(id))
    return ids
  }

  isOnDisk(id: string) {
    return this.surelyStored.has(id)
  }

  /** Not only as it was before it was archived the last time. */
  hasStored(entry: PrintTask) {
    return (this.surelyStored.get(entry.id) ?? -1) >= timeOf(entry)
  }

  /** The file may hold what memory does not hold here. */
  isBehind(id: string) {
    return this.mayHold(id) && !this.idsInMemory().has(id)
  }

  /** The entries of memory that the partner's file may hold, too, with the time of that copy. */
  doubles(): (Held & { copied: number })[] {
    const doubles: (Held & { copied: number })[] = []
    this.lists.visit((entry, list) => {
      if (!this.partner.mayHold(entry.id)) return
      doubles.push({ entry, list, copied: this.partner.timeOfCopy(entry.id) })
    })
    return doubles
  }

  private mayHold(id: string) {
    return this.kept.has(id) || this.maybeStored.has(id)
  }

  private timeOfCopy(id: string) {
    const kept = this.kept.get(id)
    return Math.max(kept ? timeOf(kept.entry) : 0, this.maybeStored.get(id) ?? 0)
  }

  protected override takeOver(value: unknown) {
    const taken = this.lists.takeOver(value)
    this.surelyStored = this.copiesToWrite()
    this.maybeStored = this.surelyStored
    return taken
  }

  /** The next write waits for another file, which has to hold first what this one no longer does. */
  writeAfter(other: Promise<void>) {
    this.earlier = other
  }

  protected override async write(path: string) {
    await this.earlier
    const { text, onWritten } = this.prepareWrite()
    await super.write(path, text)
    onWritten()
  }

  protected override writeAtOnce(path: string) {
    const { text, onWritten } = this.prepareWrite()
    super.writeAtOnce(path, text)
    onWritten()
  }

  private prepareWrite() {
    this.letGoOfOwn()
    const copies = this.copiesToWrite()
    const settled = new Map(this.partner.kept)
    this.surelyStored = new Map([...this.surelyStored].filter(([id]) => copies.has(id)))
    this.maybeStored = newest(this.maybeStored, copies)
    const onWritten = () => {
      this.surelyStored = copies
      this.maybeStored = copies
      for (const [id, held] of settled) {
        // Without the copy, an older state in this file would count again. Of one age the task is newer.
        const age = timeOf(held.entry) + (held.list ? 0 : 1)
        const isOutdated = (copies.get(id) ?? Infinity) < age
        if (!isOutdated && this.partner.kept.get(id) === held) this.partner.letGo(id)
      }
    }
    return { text: this.lists.text([...this.kept.values()]), onWritten }
  }

  private copiesToWrite() {
    const copies: Copies = new Map()
    this.lists.visit((entry) => copies.set(entry.id, timeOf(entry)))
    for (const { entry } of this.kept.values()) copies.set(entry.id, timeOf(entry))
    return copies
  }
}

/** An unreadable time counts as none. */
export const timeOf = ({ archivedAt = '' }: PrintTask) => Date.parse(archivedAt) || 0

function newest(some: Copies, others: Copies): Copies {
  const both = new Map(some)
  for (const [id, time] of others) both.set(id, Math.max(time, both.get(id) ?? 0))
  return both
}

import { isRecent } from '../../shared/recent'
import {
  type JsonReading,
  readJsonFile,
  setAsideDamagedFile,
  tryToReadJson,
} from '../../shared/state-file'
import { CoalescedFile } from './coalesced-file'

/** After this time a file that nobody can read is set aside. */
const GIVE_UP_AFTER_MS = 5 * 60_000

/** What memory offers to its file. */
export interface JoinedMemory {
  text: () => string
  /** takes in what the file holds, beside what memory has already; it may have any form */
  join: (stored: unknown) => void
  logDamage: (damage: string) => void
}

/**
 * A state file that only this program writes, for memory that can be joined: it begins with what the file
 * holds. What another program held at the start is joined before it is written over.
 */
export class JoinedFile extends CoalescedFile {
  /** set while nobody has seen what is in the file */
  private heldSince: number | undefined

  constructor(
    path: string | null,
    private readonly memory: JoinedMemory,
  ) {
    super(path, memory.text)
    if (!path) return
    const reading = readJsonFile(path)
    if (reading.state === 'locked') {
      this.heldSince = Date.now()
      // The write that this asks for reads first, and is tried until it succeeds.
      this.noteChange()
    } else this.accept(reading, path)
  }

  /** Another program has held the file since the start. After some minutes nobody waits for it any more. */
  get isUnread() {
    return this.heldSince !== undefined && isRecent(this.heldSince, 2 * GIVE_UP_AFTER_MS)
  }

  protected override async write(path: string) {
    if (this.heldSince !== undefined) this.readLate(path, this.heldSince)
    await super.write(path)
  }

  protected override writeAtOnce(path: string) {
    if (this.heldSince !== undefined) this.readLate(path, this.heldSince)
    super.writeAtOnce(path)
  }

  private readLate(path: string, heldSince: number) {
    try {
      this.accept(tryToReadJson(path), path)
    } catch (error) {
      if (Date.now() - heldSince < GIVE_UP_AFTER_MS || !this.setAside(path)) throw error
    }
    this.heldSince = undefined
  }

  private accept(reading: Exclude<JsonReading, { state: 'locked' }>, path: string) {
    if (reading.state === 'damaged') this.setAside(path)
    else if (reading.state === 'read') this.memory.join(reading.value)
  }

  private setAside(path: string): boolean {
    const { success, damage } = setAsideDamagedFile(path)
    this.memory.logDamage(damage)
    return success
  }
}

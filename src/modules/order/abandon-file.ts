import type { AbandonEntry } from '../../shared/records/abandon-entry'
import { CoalescedFile } from '../coalesced-file'
import { type JsonReading, readJsonFile, setAsideDamagedFile, tryToReadJson } from '../state-file'

/** After this time a file that nobody can read is set aside. */
const GIVE_UP_AFTER_MS = 5 * 60_000

/** What the outbox in memory offers to its file. */
interface Outbox {
  notices: () => AbandonEntry[]
  /** takes notices of the file into memory, each order once */
  join: (stored: AbandonEntry[]) => void
  logDamage: (damage: string) => void
}

/** The outbox on disk. What another program held at the start is joined before it is written over. */
export class AbandonFile extends CoalescedFile {
  /** set while nobody has seen what is in the file */
  private heldSince: number | undefined

  constructor(
    path: string,
    private readonly outbox: Outbox,
  ) {
    super(path, () => JSON.stringify(outbox.notices()))
    const reading = readJsonFile(path)
    if (reading.state === 'locked') {
      this.heldSince = Date.now()
      // The write that this asks for reads first, and is tried until it succeeds.
      this.noteChange()
    } else this.accept(reading, path)
  }

  protected override async write(path: string) {
    if (this.heldSince !== undefined) this.readLate(path, this.heldSince)
    await super.write(path)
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
    else if (reading.state === 'read') this.outbox.join(usableNotices(reading.value))
  }

  private setAside(path: string): boolean {
    const { success, damage } = setAsideDamagedFile(path)
    this.outbox.logDamage(damage)
    return success
  }
}

/** A time or a count of another kind would make a timer run without a pause. */
function usableNotices(value: unknown): AbandonEntry[] {
  if (!Array.isArray(value)) return []
  return value
    .filter((notice) => ['number', 'string'].includes(typeof notice?.order_id) && notice.order_id)
    .map(({ retries, nextRetryAt, ...notice }) => ({
      ...notice,
      retries: Number.isFinite(retries) ? retries : 0,
      ...(Number.isFinite(nextRetryAt) && { nextRetryAt }),
    }))
}

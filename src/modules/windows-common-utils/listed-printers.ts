import { isRecent } from '../../shared/recent'
import { within } from '../../shared/time-limit'
import { liveMainWindow } from '../../shell-state'
import { printerKey } from './caches'

/** By `printerKey`; undefined when the platform does not tell. */
type Names = ReadonlySet<string> | undefined

/** So long an answer holds, or as long as it took. */
const KEPT_MS = 2000
const ANSWER_LIMIT_MS = 3000
/** A look that takes longer is lost. */
const HANGING_MS = 60_000

/** Shared by all who ask: for each look Windows opens every printer of this PC, also those that are off. */
let look: { names: Promise<Names>; since: number; life: number } | undefined

/**
 * Whether the platform lists a printer of exactly this name. It takes no process, and Windows hears no name.
 * Undefined when nobody can tell: the list of a print service that is down is empty, or never comes.
 */
export async function isListed(printerName: string): Promise<boolean | undefined> {
  if (!look || !isRecent(look.since, look.life)) look = begin()
  return (await look.names)?.has(printerKey(printerName))
}

/** Nobody waits for longer than the limit, yet what comes later serves the next ones. */
function begin() {
  const since = Date.now()
  const reading = readNames()
  const begun = { names: within(ANSWER_LIMIT_MS, reading, undefined), since, life: HANGING_MS }
  void reading.then(() => {
    const now = Date.now()
    Object.assign(begun, { names: reading, since: now, life: Math.max(KEPT_MS, now - since) })
  })
  return begun
}

async function readNames(): Promise<Names> {
  try {
    const printers = (await liveMainWindow()?.webContents.getPrintersAsync()) ?? []
    return printers.length ? new Set(printers.map(({ name }) => printerKey(name))) : undefined
  } catch {
    return undefined
  }
}

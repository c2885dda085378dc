import { isRecent } from '../../shared/recent'
import { printerKey } from './caches'
import { getPrinterStatusFastUncached, isNotFound } from './fast-status'
import { isListed } from './listed-printers'

/** A share's path, however its slashes lean, or an address. No printer of this PC alone is called so. */
const DISTANT = /\\|^\/\/|^[a-z][a-z\d+.-]*:\/\//

const KNOWN_MS = 60_000
/** When a distant printer was last seen among those of this PC, by `printerKey`. */
const knownSince = new Map<string, number>()

/**
 * Whether anything may be asked or sent under this name, which comes with an order. Windows would go to the
 * PC that the name gives, whoever owns that, and log in there with the shopkeeper's account: so it has to be
 * the name of an installed printer. Undefined while nobody can tell.
 */
export async function mayAddress(printerName: string): Promise<boolean | undefined> {
  const key = printerKey(printerName)
  if (!DISTANT.test(key) || isRecent(knownSince.get(key) ?? 0, KNOWN_MS)) return true
  const isKnown = await isInstalled(key)
  if (isKnown) knownSince.set(key, Date.now())
  return isKnown
}

/** The platform leaves out some whose PC is off. Windows' own list is read without naming anybody. */
async function isInstalled(key: string): Promise<boolean | undefined> {
  const isShown = await isListed(key)
  if (isShown) return true
  const query = await getPrinterStatusFastUncached(key)
  if (query.success) return printerKey(query.data.Name ?? '') === key
  return isNotFound(query) ? false : isShown
}

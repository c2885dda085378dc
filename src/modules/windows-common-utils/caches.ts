import type { PnpStatus, PrinterStatusQuery } from './types'

/** An answer and when it was given, in milliseconds. */
interface Kept<T> {
  result: T
  timestamp: number
}

/** What Windows answered a moment ago, for bursts of questions. Times to live in milliseconds. */
export const caches = {
  _printerStatusCache: new Map<string, Kept<PrinterStatusQuery>>(),
  _printerStatusCacheTTL: 5000,
  _printerStatusFastCache: new Map<string, Kept<PrinterStatusQuery>>(),
  _printerStatusFastCacheTTL: 3000,
  _networkProbeCache: new Map<string, { open: boolean; reason?: string; timestamp: number }>(),
  _networkProbeCacheTTL: 30_000,
  _printerPnPCache: new Map<string, Kept<PnpStatus>>(),
  _printerPnPCacheTTL: 20_000,
  _printerPnPInflight: new Map<string, Promise<PnpStatus>>(),
}

/** Windows takes names that differ in letter case or blanks around them for one printer. */
export const printerKey = (printerName: string) => printerName.trim().toLowerCase()

export function isFresh({ timestamp }: { timestamp: number }, timeToLive: number) {
  const age = Date.now() - timestamp
  // An entry from the future was written before the PC's clock was set back.
  return age >= 0 && age < timeToLive
}

/** The kept answer while it is fresh, else a new one. A failure is never kept. */
export async function askThroughCache<T extends { success: boolean }>(
  cache: Map<string, Kept<T>>,
  timeToLive: number,
  key: string,
  ask: () => Promise<T>,
): Promise<T> {
  const kept = cache.get(key)
  if (kept && isFresh(kept, timeToLive)) return kept.result
  const result = await ask()
  if (result.success) cache.set(key, { result, timestamp: Date.now() })
  return result
}

/**
 * The answer that is under way, or a new one: whoever asks meanwhile shares it. After `limit` ms nobody joins
 * any more, so one question that hangs holds up few.
 */
export function askTogether<T>(
  running: Map<string, Promise<T>>,
  key: string,
  ask: () => Promise<T>,
  limit?: number,
): Promise<T> {
  const started = running.get(key)
  if (started) return started
  const close = () => {
    clearTimeout(timer)
    if (running.get(key) === answer) running.delete(key)
  }
  const timer = limit === undefined ? undefined : setTimeout(close, limit).unref()
  const answer = ask().finally(close)
  running.set(key, answer)
  return answer
}

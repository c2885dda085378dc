import path from 'node:path'

/** No file is kept for so long. */
const TWO_DAYS_MS = 48 * 60 * 60 * 1000

/** By name, the oldest first, with the time on a clock that nobody sets: the PC's own may be days off. */
const made = new Map<string, number>()

/** For a file or folder that this run of the program makes, or uses again. */
export function noteMade(place: string): void {
  const now = performance.now()
  const name = path.basename(place)
  made.delete(name)
  made.set(name, now)
  for (const [oldest, since] of made) {
    if (now - since < TWO_DAYS_MS) break
    made.delete(oldest)
  }
}

/** In milliseconds; undefined for what an earlier run has left. */
export function trueAgeOf(place: string): number | undefined {
  const since = made.get(path.basename(place))
  return since === undefined ? undefined : performance.now() - since
}

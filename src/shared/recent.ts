/**
 * Less than `limit` ms have passed since a moment, given as by `Date.now()`. A moment in the future is not
 * recent: the PC's clock was set back since, and nobody knows how long ago it was.
 */
export function isRecent(moment: number, limit: number): boolean {
  const age = Date.now() - moment
  return age >= 0 && age < limit
}

/** More than `age` ms have passed since a moment. So they count to have when the clock was set back since. */
export const isOlder = (moment: number, age: number) => !isRecent(moment, age + 1)

/** Between the PC's clock, as it was when somebody asked first, and one that nobody sets. */
let firstOffset: number | undefined

/**
 * How long ago a stored moment was, in milliseconds; negative for one that lies ahead. When the PC's clock was set since
 * the program began, the smaller age counts, so that nothing is dropped for that.
 */
export function leastAgeOf(moment: number): number {
  firstOffset ??= Date.now() - performance.now()
  const age = Date.now() - moment
  const ageByFirstClock = firstOffset + performance.now() - moment
  return Math.abs(ageByFirstClock) < Math.abs(age) ? ageByFirstClock : age
}

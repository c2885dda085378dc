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

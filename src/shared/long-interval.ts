/** Node counts no further; what is longer would fire at once, again and again. */
const LONGEST_MS = 2 ** 31 - 1

/** An interval of any length, which does not keep the program alive. */
export function setLongInterval(work: () => void, ms: number): NodeJS.Timeout {
  const parts = Math.ceil(ms / LONGEST_MS)
  let passed = 0
  return setInterval(() => {
    passed++
    if (passed % parts === 0) work()
  }, ms / parts).unref()
}

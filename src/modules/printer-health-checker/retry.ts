import { delay } from '../../shared/time-limit'

const BASE_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 15_000

/** Tries up to `maxRetries` times with growing pauses, and fails with the last failure. */
export async function withRetry<Result>(
  operation: () => Promise<Result>,
  maxRetries: number,
  complain: (attempt: number, pause: number) => void,
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await operation()
    } catch (error) {
      if (attempt >= maxRetries) throw error
      const pause = Math.min(BASE_PAUSE_MS * 2 ** (attempt - 1), LONGEST_PAUSE_MS)
      complain(attempt, pause)
      await delay(pause)
    }
  }
}

import { vi } from 'vitest'

const NIGHT_MS = 10 * 60 * 60_000

/** Lets the PC sleep for a night in the middle of some work: its clock goes on, and no timer does. */
export async function sleepDuring<T>(work: () => Promise<T>, afterMs: number): Promise<T> {
  const awake = performance.now.bind(performance)
  let sleptMs = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => awake() + sleptMs)
  setTimeout(() => {
    sleptMs = NIGHT_MS
  }, afterMs)
  try {
    return await work()
  } finally {
    clock.mockRestore()
  }
}

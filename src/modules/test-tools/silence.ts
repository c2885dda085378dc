import { vi } from 'vitest'
import { getLocalLogger } from '../base/local-logger'

/** For tests whose faults are meant: nothing reaches the console or the operation log. */
export function silence() {
  for (const method of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {})
  }
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(getLocalLogger(), level).mockImplementation(() => {})
  }
  return getLocalLogger()
}

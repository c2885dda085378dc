import { vi } from 'vitest'

/** Whoever holds up the program while a file is held winds the fake clock in place of waiting. */
export function windPauses() {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  vi.spyOn(Atomics, 'wait').mockImplementation((_array, _index, _value, pause = 0) => {
    vi.setSystemTime(Date.now() + pause)
    return 'timed-out'
  })
}

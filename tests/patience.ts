import { vi } from 'vitest'
import { PATIENCE_MS } from '../sim/patience'

// `expect.poll` takes its patience from the configuration; this one would give up after a second.
const { waitFor } = vi
vi.waitFor = (callback, options = {}) =>
  waitFor(callback, {
    timeout: PATIENCE_MS,
    ...(typeof options === 'number' ? { timeout: options } : options),
  })

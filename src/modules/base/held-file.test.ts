import fs from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readNewFile, waitUntilReadable } from './held-file'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Another program lets nobody read until then. */
function hold(milliseconds: number, code = 'EBUSY') {
  const free = Date.now() + milliseconds
  const read = async () => {
    if (Date.now() < free) throw Object.assign(new Error(code), { code })
    return { close: async () => {} }
  }
  vi.spyOn(fs.promises, 'readFile').mockImplementation(read as never)
  return vi.spyOn(fs.promises, 'open').mockImplementation(read as never)
}

test.each(['EBUSY', 'EPERM', 'EACCES'])(
  '%s: a held file is read as soon as it is free',
  async (code) => {
    hold(4900, code)
    const content = readNewFile('new.pdf')
    await vi.advanceTimersByTimeAsync(5000)
    await expect(content).resolves.toBeDefined()
  },
)

test('after 5 s, or when there is none, the error counts', async () => {
  hold(60_000)
  const outcome = expect(readNewFile('new.pdf')).rejects.toThrow('EBUSY')
  await vi.advanceTimersByTimeAsync(5000)
  await outcome
  hold(60_000, 'ENOENT')
  await expect(readNewFile('new.pdf')).rejects.toThrow('ENOENT')
})

test('who only waits goes on in any case', async () => {
  const open = hold(60_000)
  const waiting = waitUntilReadable('new.pdf')
  await vi.advanceTimersByTimeAsync(5000)
  await waiting
  expect(open.mock.calls.length).toBeGreaterThan(1)
})

/*
 * Checks with a faked clock that the lock passes on in order, that a wait can run out, and that no
 * timer is left behind.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AsyncMutex } from './async-mutex'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the lock goes from hand to hand in the order of the calls', async () => {
  const mutex = new AsyncMutex()
  const order: string[] = []
  const run = async (name: string) => {
    const release = await mutex.acquire()
    order.push(`${name} in`)
    // Gives the others a chance to run while the lock is held.
    await Promise.resolve()
    order.push(`${name} out`)
    release()
    // A second release must do nothing: A's would otherwise let C in beside B.
    release()
  }
  await Promise.all(['A', 'B', 'C'].map(run))
  await run('D')
  expect(order).toEqual(['A', 'B', 'C', 'D'].flatMap((name) => [`${name} in`, `${name} out`]))
  expect(vi.getTimerCount()).toBe(0)
})

test('who waits too long gives up and leaves the others as they were', async () => {
  const mutex = new AsyncMutex()
  const release = await mutex.acquire()
  const impatient = mutex.acquire(5000)
  const patient = mutex.acquire()
  // The handler is attached before the clock moves, or the rejection would count as unhandled.
  const refused = expect(impatient).rejects.toThrow('获取互斥锁超时（5000ms）')
  await vi.advanceTimersByTimeAsync(5000)
  await refused
  release()
  const releasePatient = await patient

  // This wait runs from 5000 to 35000 ms. The holder keeps the lock all that time, as only waiting
  // is limited.
  const late = expect(mutex.acquire()).rejects.toThrow('获取互斥锁超时（30000ms）')
  await vi.advanceTimersByTimeAsync(30_000)
  await late
  releasePatient()
  // Had the late one stayed in the queue, the release would have gone to it and this call would
  // wait in vain.
  await mutex.acquire()
  expect(vi.getTimerCount()).toBe(0)
})

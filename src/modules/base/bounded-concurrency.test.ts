/*
 * Checks how `mapWithConcurrency` starts calls, orders results and treats failures. The mapper
 * from `calls` notes each start and leaves its promise open until the test ends it, so the test
 * alone decides which call finishes when.
 */
import { expect, test } from 'vitest'
import { mapWithConcurrency } from './bounded-concurrency'

/** Calls that end when a test says so. */
function calls() {
  // In order of starting: `end(1, …)` settles the second call that began.
  const open: ((result: string | Error) => void)[] = []
  const begun: string[] = []
  const mapper = (item: string, index: number) => {
    begun.push(`${index}${item}`)
    return new Promise<string>((resolve, reject) => {
      open.push((result) => (result instanceof Error ? reject(result) : resolve(result)))
    })
  }
  const end = async (call: number, result: string | Error) => {
    open[call]?.(result)
    // A few microtask turns let the code under test react and start its next call before the test
    // looks.
    for (let turn = 0; turn < 5; turn++) await null
  }
  return { begun, end, mapper }
}

test('a free place is taken at once, and the results keep the order of the items', async () => {
  const { begun, end, mapper } = calls()
  const all = mapWithConcurrency(['a', 'b', 'c', 'd'], 2, mapper)
  // Looked at without waiting: the first calls have to start within the call itself.
  expect(begun).toEqual(['0a', '1b'])
  // With b done, c starts although a is still open; working in fixed pairs would wait for both.
  await end(1, 'B')
  expect(begun).toEqual(['0a', '1b', '2c'])
  await end(2, 'C')
  await end(3, 'D')
  await end(0, 'A')
  expect(await all).toEqual(['A', 'B', 'C', 'D'])
})

test('a failure fails the whole at once, and the others go on', async () => {
  const { begun, end, mapper } = calls()
  const all = mapWithConcurrency(['a', 'b', 'c', 'd'], 2, mapper)
  const failed = expect(all).rejects.toThrow('no')
  await end(1, new Error('no'))
  await failed
  // The whole has failed by now, yet c and d still get their calls, so a caller that catches the
  // error must expect more work to follow.
  await end(0, 'A')
  await end(2, 'C')
  expect(begun).toEqual(['0a', '1b', '2c', '3d'])
})

// Limits below one, or none, still let one call through, as zero places would never finish; 10 is
// bounded by the three items.
test.each([
  [0, 1],
  [undefined, 1],
  [-1, 1],
  [10, 3],
])('with a limit of %s: %i of three at a time', (limit, expected) => {
  const { begun, mapper } = calls()
  // No call is ever ended, so what has begun is exactly what may run side by side.
  void mapWithConcurrency(['a', 'b', 'c'], limit as number, mapper)
  expect(begun).toHaveLength(expected)
})

test('of no list comes an empty one', async () => {
  const { mapper } = calls()
  expect(await mapWithConcurrency([], 3, mapper)).toEqual([])
  expect(await mapWithConcurrency(null as never, 3, mapper)).toEqual([])
})

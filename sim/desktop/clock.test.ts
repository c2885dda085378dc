import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'

/** Runs in a process of its own, whose clock is wound on. */
async function play() {
  const { clock } = globalThis as unknown as { clock: { tickAsync(ms: number): Promise<void> } }
  const came: number[] = []
  const start = (ms: number) => setTimeout(() => came.push(ms), ms)
  const connection = start(1000)
  await clock.tickAsync(900)
  for (const ms of [50, 500, 110, 120, 600]) start(ms)
  connection.refresh()
  await clock.tickAsync(2000)
  console.log(JSON.stringify(came))
  process.exit()
}

test('a clock that is wound on loses no timer when another one starts anew', () => {
  const options = ['--require', './sim/desktop/clock.cjs', '--eval', `(${play})()`]
  const came = execFileSync(process.execPath, options, { encoding: 'utf8' })
  expect(JSON.parse(came)).toEqual([50, 110, 120, 500, 600, 1000])
})

import { expect, test } from 'vitest'
import { HeldTasks } from './held-tasks'

test('a printer shows a held task until the last of its tasks is released', () => {
  const held = new HeldTasks()
  const shown = () => Object.fromEntries([...held.byPrinter].map(([name, { id }]) => [name, id]))
  held.hold('laser', { id: 'a' })
  held.hold('laser', { id: 'b' })
  held.hold('photo', { id: 'c' })
  expect(shown()).toEqual({ laser: 'b', photo: 'c' })

  expect(held.release('b')).toBe(false)
  expect(shown()).toEqual({ laser: 'a', photo: 'c' })
  expect([held.isHeld('a'), held.isHeld('b')]).toEqual([true, false])
  expect(held.release('c')).toBe(false)
  expect(held.release('a')).toBe(true)
  expect(shown()).toEqual({})
  expect(held.release('a')).toBe(false)
})

import { expect, test } from 'vitest'
import { attachMethods } from './attach-methods'

const counting = {
  add(this: Counter, amount: number): number {
    this.total += amount
    return this.total
  },
}
const telling = {
  tell(this: Counter): string {
    return `total ${this.add(0)}`
  },
}

// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the pattern under test
class Counter {
  total = 1
  reset() {
    this.total = 0
  }
}
type Groups = typeof counting & typeof telling
interface Counter extends Groups {}
attachMethods(Counter, counting, telling)

test('attached methods work together and look like the written ones', () => {
  const counter = new Counter()
  counter.add(2)
  expect(counter.tell()).toBe('total 3')
  expect(Object.keys(Counter.prototype)).toEqual([])
})

test('a name is attached only once', () => {
  expect(() => attachMethods(Counter, { tell: () => 'other' })).toThrow('tell')
  expect(() => attachMethods(Counter, { reset: () => {} })).toThrow('reset')
  expect(new Counter().tell()).toBe('total 1')
})

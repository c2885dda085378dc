// Loaded before the program on request: its clock runs by itself and can be wound on by the starter.
const { install } = require('@sinonjs/fake-timers')

const { setInterval } = globalThis
const wallClock = performance.now.bind(performance)
const clock = install({
  toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  now: Date.now(),
})
globalThis.clock = Object.assign(clock, { wallClock })

// A timer that starts anew (`refresh`, as each connection's) has its new time before it leaves its place in the heap.
// What takes the place then stays above earlier ones, and those never come.
clearTimeout(setTimeout(() => {}))
const heap = Object.getPrototypeOf(clock.timerHeap)
const { remove } = heap
heap.remove = function (timer) {
  const place = timer.heapIndex
  const isRemoved = remove.call(this, timer)
  if (isRemoved && place < this.timers.length) this.bubbleDown(place)
  return isRemoved
}

// The clock that nobody can set is wound on, too: what is kept for two days is gone after them.
const began = Date.now() - wallClock()
performance.now = () => Date.now() - began

// By the time that has passed: on a busy machine steps of one length would fall behind all others' clocks.
let told = wallClock()
setInterval(() => {
  const passed = Math.floor(wallClock() - told)
  told += passed
  clock.tick(passed)
}, 10).unref()

// Loaded before the program on request: its clock runs by itself and can be wound on by the starter.
const { install } = require('@sinonjs/fake-timers')

const { setInterval } = globalThis
const wallClock = performance.now.bind(performance)
const clock = install({
  toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  now: Date.now(),
})
globalThis.clock = Object.assign(clock, { wallClock })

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

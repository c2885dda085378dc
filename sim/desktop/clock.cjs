// Loaded before the program on request: its clock runs by itself and can be wound on by the starter.
const { install } = require('@sinonjs/fake-timers')

const { setInterval } = globalThis
const clock = install({
  toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  now: Date.now(),
})
globalThis.clock = clock

// By the time that has passed: on a busy machine steps of one length would fall behind all others' clocks.
let told = performance.now()
setInterval(() => {
  const passed = Math.floor(performance.now() - told)
  told += passed
  clock.tick(passed)
}, 10).unref()

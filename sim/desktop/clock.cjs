// Loaded before the program on request: its clock runs by itself and can be wound on by the starter.
const { install } = require('@sinonjs/fake-timers')

globalThis.clock = install({
  toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  shouldAdvanceTime: true,
  advanceTimeDelta: 10,
  now: Date.now(),
})

// Where the browsers are that show the simulated PC's windows; undefined when there is none.
const fs = require('node:fs')
const path = require('node:path')

const usualPlaces = [
  '/usr/lib/chromium/chromium', // what the command below starts, without its shell script
  '/usr/bin/chromium',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
]
const commands = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** @returns {string | undefined} */
exports.findChromium = () => {
  const { SIM_CHROMIUM: named, PATH = '' } = process.env
  const onPath = PATH.split(path.delimiter).flatMap((folder) =>
    commands.map((command) => path.join(folder, command)),
  )
  return (named ? [named] : [...usualPlaces, ...onPath]).find((file) => fs.existsSync(file))
}

/** Has no windows that a person sees, shows the same pages, and starts with half the work. */
exports.findHeadlessShell = () =>
  ['/usr/lib/chromium/chromium-headless-shell'].find((file) => fs.existsSync(file))

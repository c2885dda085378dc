import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findChromium } from '../sim/desktop/find-chromium.cjs'
import { createPc, removePc } from '../sim/pc'

test('what the system lacks is installed as soon as it has finished its own updates', () => {
  const pc = createPc()
  onTestFinished(() => removePc(pc))
  const at = (name: string) => path.join(pc.temp, name)
  const programs = {
    'apt-get': `[ -e '${at('updated')}' ] && echo "$*" >> '${at('done')}' && exit
      echo 'E: Could not get lock /var/lib/apt/lists/lock. It is held by process 35 (apt-get)' >&2
      exit 100`,
    sleep: `echo > '${at('updated')}'`,
    sudo: 'shift; "$@"',
    'fc-list': 'echo a font',
  }
  for (const [name, does] of Object.entries(programs)) {
    fs.writeFileSync(at(name), `#!/bin/sh\n${does}\n`, { mode: 0o755 })
  }
  const setup = JSON.stringify(path.resolve('scripts/setup.mjs'))
  const run = `import(${setup}).then(({ setUp }) => setUp({ forTests: true }))`
  const env = { ...process.env, PATH: pc.temp, SIM_CHROMIUM: findChromium() }
  expect(spawnSync(process.execPath, ['-e', run], { env }).status).toBe(0)
  expect(fs.readFileSync(at('done'), 'utf8')).toBe('-qq update\n-qq install -y nsis\n')
})

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { pcEnvironment, thisPc } from './pc'

const SCRIPT = `
  let platform = 'there'
  try { require('electron') } catch (error) { platform = error.code }
  process.send([process.platform, platform, typeof process.resourcesPath])
  process.disconnect()`

test('what the program forks is plain Node on the same PC', async () => {
  const forked = spawn(process.execPath, ['--require', './sim/register.cjs', '-e', SCRIPT], {
    env: { ...process.env, ...pcEnvironment(thisPc()) },
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  const [told] = await once(forked, 'message')
  expect(told).toEqual(['win32', 'MODULE_NOT_FOUND', 'undefined'])
})

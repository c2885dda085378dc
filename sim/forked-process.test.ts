import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { pcEnvironment, thisPc } from './pc'

/** What a process on the PC answers. */
async function askProcess(script: string) {
  const code = `process.send((() => { ${script} })()); process.disconnect()`
  const forked = spawn(process.execPath, ['--require', './sim/register.cjs', '-e', code], {
    env: { ...process.env, ...pcEnvironment(thisPc()) },
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  const [told] = await once(forked, 'message')
  return told
}

test('what the program forks is plain Node on the same PC', async () => {
  const script = `
    let platform = 'there'
    try { require('electron') } catch (error) { platform = error.code }
    return [process.platform, platform, typeof process.resourcesPath]`
  expect(await askProcess(script)).toEqual(['win32', 'MODULE_NOT_FOUND', 'undefined'])
})

// Else the next start believes that a viewer went on which has ended with the PC.
test('the PC was switched on by whoever starts programs on it', async () => {
  const before = performance.now() / 1000
  const uptime = await askProcess("return require('node:os').uptime()")
  expect(uptime).toBeGreaterThan(before)
  expect(uptime).toBeLessThan(performance.now() / 1000 + 1)
})

/*
 * Checks what the two command runners hand back: text unchanged through quoting and encoding, a
 * failure without its output, and their differing output limits. The setup has to run first, since
 * the last test plants its answers in the simulated PC's state.
 */
import { beforeAll, expect, test } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault } from '../../../sim/windows/state'
import { executeCmd, executePowerShell } from './command-runners'
import { quoted } from './powershell-text'
import { stopClock } from './test-tools'

const pc = thisPc()
beforeAll(() => {
  answerInProcess()
  stopClock()
})

test('a script reaches PowerShell as it is, and its answer comes back so', async () => {
  const text = `前台 한국 "A4" 'x' ’ $(1 + 1) %TEMP% \`n\nsecond line`
  const answer = { success: true, stdout: `${text}\r\n`, stderr: '' }
  expect(await executePowerShell(`Write-Output ${quoted(text)}`)).toEqual(answer)
})

test('a command that fails keeps its output to itself', async () => {
  // The word is joined only at run time, so finding it in the answer would mean that stdout
  // leaked, not that the script's text was echoed.
  const answer = await executePowerShell("'sec' + 'ret'; throw 'no <way>'")
  expect(answer).toMatchObject({ success: false, code: 1 })
  expect(answer).toMatchObject({ error: expect.stringMatching(/exit code 1\n.*no <way>/s) })
  expect(JSON.stringify(answer)).not.toContain('secret')
})

test('PowerShell may answer at length, the command shell may not', async () => {
  // One character above the 1 MiB that `executeCmd` allows by default, and far below the 4 MiB of
  // `executePowerShell`.
  const stdout = 'x'.repeat(1024 * 1024 + 1)
  addCommandFault(pc.windows, { command: 'powershell', stdout })
  addCommandFault(pc.windows, { command: 'cmd', stdout })
  expect(await executePowerShell('Get-PrintJob')).toMatchObject({ success: true })
  expect(await executeCmd('sc query spooler')).toMatchObject({ success: false })
})

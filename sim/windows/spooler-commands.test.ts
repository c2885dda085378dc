/*
 * Checks the answers of Windows commands about the spooler and network hosts. The commands and the
 * tests share the state files of one PC, through which a test switches faults on.
 */
import { afterEach, beforeAll, expect, test } from 'vitest'
import { runCommand, runShellLine } from '../../src/modules/base/windows-command'
import { thisPc } from '../pc'
import { answerInProcess } from './child-processes.cjs'
import { changeWindowsState } from './state'

const pc = thisPc()
beforeAll(() => answerInProcess())
// Clears the faults even after a failed test, so that they do not reach the next one.
afterEach(() => changeWindowsState(pc.windows, 'printing-faults', () => ({})))

/**
 * Takes the digit and word behind the Chinese label, or undefined if the label is missing.
 */
const state = async () =>
  /状态\s*:\s*(\d\s+\w+)/.exec((await runShellLine('sc query spooler')).stdout)?.[1]

test('the spooler stops and starts as it is told, unless the PC refuses', async () => {
  expect(await state()).toBe('4  RUNNING')
  expect(await runShellLine('net stop spooler /y')).toMatchObject({ success: true })
  expect(await state()).toBe('1  STOPPED')
  changeWindowsState(pc.windows, 'printing-faults', () => ({ spoolerRefuses: ['running'] }))
  const refused = await runShellLine('net start spooler')
  expect(refused).toMatchObject({ success: false, exitCode: 2 })
  expect(refused.stderr).toContain('拒绝访问')
  // The returned object replaces the old value, which lifts the refusal.
  changeWindowsState(pc.windows, 'printing-faults', () => ({}))
  expect(await runShellLine('net start spooler')).toMatchObject({ success: true })
  expect(await state()).toBe('4  RUNNING')
})

test('a host of the network tells its MAC address', async () => {
  const ask = async (host: string) => (await runCommand('nbtstat', ['-a', host])).stdout
  expect(await ask('COUNTER-PC')).toMatch(/MAC 地址 = ([\dA-F]{2}-){5}[\dA-F]{2}\r\n/)
  expect(await ask('NO-PC')).toContain('找不到主机')
})

/*
 * Runs commands of the simulated PC both as real child processes and answered within the test's
 * own process, and checks how they fail, hang, get killed and take their time. Faults and pace are
 * written into the state of one PC that all the tests share, where the started commands find them.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { runCommand } from '../../src/modules/base/windows-command'
import { thisPc } from '../pc'
import { answerInProcess } from './child-processes.cjs'
import { findProcesses } from './processes.cjs'
import { addCommandFault, changeWindowsState, readWindowsState } from './state'

const pc = thisPc()
/**
 * PowerShell expects the script of -EncodedCommand as Base64 of UTF-16LE text.
 */
const script = Buffer.from("'done'", 'utf16le').toString('base64')
const powerShell = () => runCommand('powershell.exe', ['-EncodedCommand', script])

// The PC's state and the in-process switch outlive a test, so each is put back; of the system's
// state only the pace is dropped.
afterEach(() => {
  vi.useRealTimers()
  answerInProcess(false)
  changeWindowsState(pc.windows, 'faults', () => [])
  changeWindowsState(pc.windows, 'system', ({ pace: _, ...system }) => system)
})

test.each([true, false])('a command that cannot be started (in process: %s)', async (isHere) => {
  answerInProcess(isHere)
  // EPERM is thrown by spawn itself while ENOENT arrives as an event, yet both must give the same
  // kind of result. Each fault serves one start, so the call after the loop succeeds.
  for (const startError of ['EPERM', 'ENOENT'] as const) {
    addCommandFault(pc.windows, { command: 'powershell', startError, times: 1 })
    expect(await powerShell()).toMatchObject({ success: false, errorCode: startError })
  }
  expect(await powerShell()).toMatchObject({ success: true, stdout: 'done\r\n' })
})

test('a hanging script host is listed until it is killed', async () => {
  addCommandFault(pc.windows, { command: 'powershell', args: 'done', hang: true })
  const child = spawn('powershell.exe', ['-EncodedCommand', script])
  const running = () => readWindowsState(pc.windows, 'processes').map(({ pid }) => pid)
  // Polled, because spawn returns before the new process has had time to run.
  await expect.poll(running).toEqual([child.pid])
  const list = ['/fo', 'csv', '/nh', '/fi', 'imagename eq powershell.exe']
  expect((await runCommand('tasklist', list)).stdout).toContain(`"${child.pid}"`)
  child.kill('SIGKILL')
  await once(child, 'close')
  expect((await runCommand('tasklist', list)).stdout).not.toContain('powershell')
})

test('within the process, a hanging command ends at its time limit', async () => {
  answerInProcess()
  // The fake clock must be in place before the command starts, so that its time limit is set on
  // it.
  vi.useFakeTimers()
  addCommandFault(pc.windows, { command: 'powershell', hang: true })
  const answer = powerShell()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await answer).toMatchObject({ success: false, timedOut: true })
})

test('within the process, a command can be ended by its id', async () => {
  answerInProcess()
  addCommandFault(pc.windows, { command: 'powershell', hang: true })
  const child = spawn('powershell.exe', ['-EncodedCommand', script])
  const kill = () => runCommand('taskkill', ['/F', '/T', '/PID', `${child.pid}`])
  expect(await kill()).toMatchObject({ success: true })
  expect(child.signalCode).toBe('SIGKILL')
  // The first kill has ended the child, so its id is no longer found.
  expect(await kill()).toMatchObject({ success: false, exitCode: 128 })
})

test("at the pace of a shop's PC, script hosts take their time and hold each other up", async () => {
  answerInProcess()
  vi.useFakeTimers()
  changeWindowsState(pc.windows, 'system', (system) => ({ ...system, pace: 'shop' }))
  const start = Date.now()
  const times = Promise.all(
    [1, 2, 3, 4].map(async () => {
      await powerShell()
      return Date.now() - start
    }),
  )
  await vi.advanceTimersByTimeAsync(5000)
  // All four start at the same fake moment: two finish after 1000 ms, the third 500 ms later and
  // the fourth another 500 ms later.
  expect(await times).toEqual([1000, 1000, 1500, 2000])
})

/** A program of this PC that starts three others, one of them through a fourth. */
const PROGRAM = `
  const { spawn } = require('node:child_process')
  const [helper] = process.argv.slice(1)
  spawn(helper, ['with it'], { stdio: 'ignore' })
  spawn(helper, ['detached'], { stdio: 'ignore', detached: true })
  const between = "require('node:child_process').spawn(process.argv[1], ['of another'])"
  spawn(process.execPath, ['-e', between, helper], { stdio: 'ignore' })`

test('a killed program takes along what it has started itself, but for what is detached', async () => {
  const helper = path.join(pc.program, 'resources/uninstall-helper.exe')
  // Loads the hook into the program before its own code runs; that ties the children it starts,
  // unless detached, to its end.
  const register = ['--require', './sim/register.cjs']
  const program = spawn(process.execPath, [...register, '-e', PROGRAM, helper], {
    stdio: 'inherit',
  })
  const running = () =>
    findProcesses(readWindowsState(pc.windows, 'processes'), 'uninstall-helper.exe')
      .map(({ args }) => args?.join())
      .sort()
  // Sorted, as the three may be listed in a different order from run to run.
  await expect.poll(running).toEqual(['detached', 'of another', 'with it'])
  program.kill('SIGKILL')
  // The helper named 'of another' stays because the process in between started it, not the killed
  // program.
  await expect.poll(running).toEqual(['detached', 'of another'])
})

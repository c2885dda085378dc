/*
 * Runs the command helpers against a simulated shop PC and checks both what they return and what
 * the PC's state holds afterwards. A command either answers directly or is made to hang by a fault
 * added beforehand; its traces are then read back from the registry, the process list or the
 * command log. That state outlives a single call, so a fault is added right before the command
 * that is to meet it.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { type ShopPc, thisPc } from '../../../sim/pc'
import { addCommandFault, changeWindowsState, readWindowsState } from '../../../sim/windows/state'
import { runCommand, runCommandSync, runShellLine, startDetached } from './windows-command'

const pc: ShopPc = thisPc()
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'

test('arguments arrive exactly as given', async () => {
  const data = '"C:\\Program Files\\a & b\\%windir%\\澜舟.exe"'
  // No shell stands in between, so the quotes, the ampersand and `%windir%` in the data need no
  // escaping and are not expanded.
  const args = ['add', RUN_KEY, '/v', '澜舟印坊', '/t', 'REG_SZ', '/d', data, '/f']
  expect(await runCommand('reg', args)).toEqual({
    success: true,
    exitCode: 0,
    stdout: '操作成功完成。\r\n',
    stderr: '',
  })
  const values = Object.values(readWindowsState(pc.windows, 'registry')).at(-1)
  expect(values).toEqual({ 澜舟印坊: { type: 'REG_SZ', data } })
})

test('the shell expands variables; its lines are constants', async () => {
  const found = await runShellLine(
    '%windir%\\System32\\REG.exe QUERY HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography /v MachineGuid',
  )
  expect(found.stdout).toMatch(/MachineGuid {4}REG_SZ {4}[\da-f-]{36}\r\n/)

  // The annotation widens the type to `string`, for which `Constant` gives `never`; a literal text
  // would keep its own type and compile.
  const fromOutside: string = process.env.TEMP ?? ''
  // @ts-expect-error a text that is put together at run time does not compile
  expect((await runShellLine(`type ${fromOutside}`)).success).toBe(false)
})

test.each([
  ['asynchronously', runCommand],
  ['synchronously', runCommandSync],
])('failures are answers, %s', async (_how, run) => {
  const query = ['query', RUN_KEY, '/v', 'missing']
  // The failure names `reg` and repeats its error output, but the key and value name that were
  // asked for do not appear.
  expect(await run('reg', query)).toMatchObject({
    success: false,
    exitCode: 1,
    timedOut: false,
    error: 'Command failed: reg, exit code 1\n错误: 系统找不到指定的注册表项或值。',
  })
  expect(await run('no-such-command', [])).toMatchObject({ success: false, errorCode: 'ENOENT' })
  // Node refuses a zero byte in an argument by throwing before anything starts, so this passes
  // through the `catch` of either variant and has no exit code.
  expect(await run('reg', ['zero\0byte'])).toMatchObject({ success: false, exitCode: null })
  expect(await run('reg', query, { outputLimit: 10 })).toMatchObject({ success: false })

  // The fault is used up by one call, so each of the two variants adds its own.
  addCommandFault(pc.windows, { command: 'tasklist', hang: true, times: 1 })
  const late = await run('tasklist', ['/fo', 'csv', '/nh'], { timeLimit: 500 })
  expect(late).toMatchObject({ success: false, timedOut: true, exitCode: null })
})

test('a command that hangs behind the shell is ended with it', async () => {
  addCommandFault(pc.windows, { command: 'reg', hang: true, times: 1 })
  const late = await runShellLine('%windir%\\System32\\reg.exe query HKCU\\A /v B', {
    timeLimit: 300,
  })
  expect(late).toMatchObject({ success: false, timedOut: true })
  // The shell and what it runs are one process here, so its end shows the end of both.
  const ended = () =>
    /"taskkill","args":\["\/f","\/t","\/pid","(\d+)"\]/.exec(
      fs.readFileSync(path.join(pc.log, 'commands.jsonl'), 'utf8'),
    )?.[1] ?? 'self'
  // The late answer comes before `taskkill` has done its work, hence the polling. Until the log
  // holds a process number the path is `/proc/self`, which exists, so the check cannot pass too
  // early.
  await expect.poll(() => fs.existsSync(`/proc/${ended()}`)).toBe(false)
})

test('a detached program goes on alone until it is ended', async () => {
  const watchdog = path.join(pc.program, 'resources/watchdog/watchdog.exe')
  const args = ['--exe', 'C:\\a b.exe', '--userdata', pc.temp]
  const started = await startDetached(watchdog, args)
  expect(started.success).toBe(true)
  const running = () => readWindowsState(pc.windows, 'processes')
  await expect.poll(running).toMatchObject([{ name: 'watchdog.exe', args }])
  await runCommand('taskkill', ['/f', '/im', 'watchdog.exe'])
  expect(running()).toEqual([])

  // A missing program is reported by the child's `error` event after `spawn` has returned; the
  // promise still resolves, with the message as its answer.
  expect(await startDetached(`${watchdog}.missing`, [])).toMatchObject({
    success: false,
    error: expect.stringContaining('ENOENT'),
  })
  changeWindowsState(pc.windows, 'faults', () => [])
})

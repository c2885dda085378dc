import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { runCommand, runShellLine, startDetached } from '../../src/modules/base/windows-command'
import { createPc, pcEnvironment, thisPc } from '../pc'
import { splitArguments, splitShellLine } from './command-line.cjs'
import { addCommandFault, changeWindowsState, readWindowsState } from './state'

const pc = thisPc()
const setLanguage = (language: 'zh-CN' | 'en-US' | 'ja-JP') =>
  changeWindowsState(pc.windows, 'system', (system) => ({ ...system, language }))
const calls = () =>
  fs
    .readFileSync(path.join(pc.log, 'commands.jsonl'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))

beforeEach(() => {
  process.env.SIM_TEST_WORD = 'HKCU\\Software\\Sim'
})
afterEach(() => {
  setLanguage('zh-CN')
  changeWindowsState(pc.windows, 'faults', () => [])
})

test.each([
  ['reg add "HKCU\\A b" /d "\\"C:\\a b\\""', ['reg', 'add', 'HKCU\\A b', '/d', '"C:\\a b"']],
  ['a "" "b""c" d\\\\"e f\\\\"', ['a', '', 'b"c', 'd\\e f\\']],
  ['  C:\\x\\y.exe\t/c  ', ['C:\\x\\y.exe', '/c']],
])('arguments of %j', (line, args) => {
  expect(splitArguments(line)).toEqual(args)
})

test('the shell sees operators and redirections outside of quotes only', () => {
  expect(splitShellLine('chcp 65001>nul && a "x && y > nul" 2>&1 || b ^& c>nul 2>&1')).toEqual([
    { operator: '&', text: 'chcp 65001', streams: { 1: 'nul', 2: 'stderr' } },
    { operator: '&&', text: 'a "x && y > nul"', streams: { 1: 'stdout', 2: 'stdout' } },
    { operator: '||', text: 'b & c', streams: { 1: 'nul', 2: 'nul' } },
  ])
})

test('shell lines run the commands one after the other', async () => {
  const line = await runShellLine(
    'reg add %sim_test_word% /v A /d "1 && 2" /f >nul && reg query %SIM_TEST_WORD% /v a && nonsense || reg delete %SIM_TEST_WORD% /v A /f',
  )
  expect(line).toMatchObject({
    success: true,
    stdout:
      '\r\nHKEY_CURRENT_USER\\Software\\Sim\r\n    A    REG_SZ    1 && 2\r\n\r\n操作成功完成。\r\n',
    stderr: "'nonsense' 不是内部或外部命令，也不是可运行的程序\r\n或批处理文件。\r\n",
  })
  const nested = '%windir%\\sysnative\\cmd.exe /c %windir%\\System32\\REG.exe QUERY HKCU\\No /v B'
  expect(await runShellLine(nested)).toMatchObject({ success: false, exitCode: 1 })
  expect(calls().at(-1)).toMatchObject({ command: 'reg', args: ['QUERY', 'HKCU\\No', '/v', 'B'] })
})

test('the power plan: four changes at once, read in three languages', async () => {
  const change = (name: string, minutes: string) =>
    runCommand('powercfg', ['/change', name, minutes])
  const changes = await Promise.all([
    change('standby-timeout-ac', '30'),
    change('standby-timeout-dc', '15'),
    change('hibernate-timeout-ac', '0'),
    change('hibernate-timeout-dc', '1'),
  ])
  expect(changes.map(({ success }) => success)).toEqual([true, true, true, true])
  expect(readWindowsState(pc.windows, 'power')).toEqual({
    STANDBYIDLE: { ac: 1800, dc: 900 },
    HIBERNATEIDLE: { ac: 0, dc: 60 },
  })
  for (const [language, line] of [
    ['zh-CN', '当前交流电源设置索引: 0x00000708'],
    ['en-US', 'Current AC Power Setting Index: 0x00000708'],
    ['ja-JP', '現在の AC 電源設定のインデックス: 0x00000708'],
  ] as const) {
    setLanguage(language)
    changeWindowsState(pc.windows, 'system', (system) => ({ ...system, codePage: 65001 }))
    const query = ['/query', 'SCHEME_CURRENT', 'SUB_SLEEP', 'STANDBYIDLE']
    expect((await runCommand('powercfg', query)).stdout).toContain(line)
  }
})

test('a fault answers for the calls that it is meant for', async () => {
  addCommandFault(pc.windows, {
    command: 'reg',
    args: 'delete',
    times: 1,
    exitCode: 1,
    stderr: '错误: 拒绝访问。\n',
  })
  const remove = () => runCommand('reg', ['delete', 'HKCU\\Software\\Sim', '/v', 'A', '/f'])
  await runCommand('reg', ['add', 'HKCU\\Software\\Sim', '/v', 'A'])
  expect((await remove()).stderr).toBe('错误: 拒绝访问。\r\n')
  expect((await remove()).success).toBe(true)
  expect(await runCommand('tasklist', ['/svc'])).toMatchObject({
    success: false,
    stderr: 'tasklist: /svc is not simulated\r\n',
  })
})

const startWatchdog = async (userData: string) => {
  const file = path.join(pc.program, 'resources/watchdog/watchdog.exe')
  const started = await startDetached(file, ['--exe', 'a.exe', '--userdata', userData])
  if (!started.success) throw new Error(started.error)
  await expect.poll(() => readWindowsState(pc.windows, 'processes')).toHaveLength(1)
  return started.child
}
const listed = () =>
  runCommand('tasklist', ['/fo', 'csv', '/nh', '/fi', 'imagename eq WATCHDOG.exe'])

test('the watchdog is listed until it is told to stop', async () => {
  const child = await startWatchdog(pc.temp)
  expect((await listed()).stdout).toBe(`"watchdog.exe","${child.pid}","Console","1","5,432 K"\r\n`)
  const ended = once(child, 'exit')
  fs.writeFileSync(path.join(pc.temp, 'watchdog-stop'), '{}')
  await ended
  expect((await listed()).stdout).toBe('信息: 没有运行的任务匹配指定标准。\r\n')
})

test('what was left alone ends when its session or its PC is gone', async () => {
  const session = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
  process.env.SIM_SESSION = `${session.pid}`
  const child = await startWatchdog(pc.root)
  const ended = once(child, 'exit')
  session.kill()
  await ended
  delete process.env.SIM_SESSION

  const other = createPc()
  const helper = path.join(other.program, 'resources/uninstall-helper.exe')
  const env = { ...process.env, ...pcEnvironment(other) }
  const orphan = spawn(helper, { env, stdio: 'ignore' })
  await expect.poll(() => readWindowsState(other.windows, 'processes')).toHaveLength(1)
  addCommandFault(other.windows, { command: 'reg', hang: true })
  const shell = spawn('/bin/sh', ['-c', 'reg query &'], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  shell.stdout.resume()
  await once(shell, 'exit')
  const hangingEnds = once(shell, 'close')
  fs.renameSync(other.root, path.join(pc.temp, 'thrown away'))
  await Promise.all([once(orphan, 'exit'), hangingEnds])
  expect(fs.existsSync(other.root)).toBe(false)
})

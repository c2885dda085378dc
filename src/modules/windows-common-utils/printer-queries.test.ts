/*
 * Tests the queries that ask Windows about one printer: its status through cscript or PowerShell,
 * and whether its device is present. The printers are simulated, and faults make a command fail,
 * hang or print a given text. The tests cover which printer an odd name finds, how long an answer
 * is kept, how many processes a rush of questions starts and when a hanging one is killed. The
 * clock is moved by hand, as both keeping and killing depend on it. After each test the temporary
 * folder must be empty.
 */
import fs from 'node:fs'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { runsOnThisPc } from '../../../sim/windows/processes.cjs'
import {
  addCommandFault,
  type CommandFault,
  changeWindowsState,
  readWindowsState,
} from '../../../sim/windows/state'
import { printerWatch } from '../../main/printer-watch'
import { silence } from '../test-tools/silence'
import { WindowsCommonUtils } from '.'
import { commandsDuring, installPrinters, stopClock } from './test-tools'

const pc = thisPc()
const { getPrinterStatusFast, getCimPrinterStatus, getPrinterPnPStatus } = WindowsCommonUtils

beforeAll(() => void stopClock())
// Set before each test and not once, because the test of hanging hosts switches it off.
beforeEach(() => answerInProcess())
afterEach(() => {
  changeWindowsState(pc.windows, 'faults', () => [])
  // No query leaves anything behind, however it ended.
  expect(fs.readdirSync(pc.temp)).toEqual([])
})

// Each name holds something that a script, a query or the reader of its output could take for its
// own: quotes, variables, a condition with OR, or the very words that mark an error or a section.
test.each([
  '前台 "A4" & WScript.Quit & "',
  "O'Brien ’‘‚‛ '; Remove-Item x; '",
  '$(1 + 1) %TEMP% `n',
  "a\\b\\\\c\\' OR Name LIKE '%",
  'NOT_FOUND',
  '---CIM_SPLIT---ERR_CIM',
  'NETWORK:True {[',
])('a printer named %s is asked about itself and nobody else', async (name) => {
  // The decoy comes first, so an answer that just takes the first printer would show.
  installPrinters({ name: 'Decoy' }, { name, port: 'USB007' })
  const found = { success: true, data: { Name: name, PortName: 'USB007' } }
  expect(await getPrinterStatusFast(name)).toMatchObject(found)
  expect(await getCimPrinterStatus(name)).toMatchObject(found)
  const device = { matched: true, isPhantom: false, matchedName: name }
  expect(await getPrinterPnPStatus(name)).toMatchObject(device)
  const noJobs = { success: true, jobs: [], count: 0 }
  expect(await WindowsCommonUtils.getPrintJobs(name)).toEqual(noJobs)
  expect(await WindowsCommonUtils.cancelPrintJob(name, 1)).toMatchObject({ success: true })
})

// An exact name wins, regardless of case and outer blanks, which is why "laser 2" finds "Laser 2"
// although "Laser 22" comes first. Failing that, one name may contain the other: "Laser" fits both
// and gets "Laser 22", the first installed.
test.each([
  ['Laser 2', 'Laser 2'],
  [' laser 2 ', 'Laser 2'],
  ['Laser', 'Laser 22'],
  ['The Laser 2 upstairs', 'Laser 2'],
  ['Inkjet', undefined],
  ['Inkjet"\r\nWScript.Quit\r\n"', undefined],
])('who asks for %j finds %s', async (wanted, found) => {
  installPrinters({ name: 'Laser 22' }, { name: 'Laser 2' })
  const answer = await WindowsCommonUtils.getPrinterStatusFastUncached(wanted)
  expect(answer).toMatchObject(found ? { data: { Name: found } } : { error: 'NOT_FOUND' })
})

/**
 * Like PowerShell's JSON, a single device stands without a list around it, while none or several
 * are written as a list.
 */
const lists = (...devices: object[]): CommandFault => ({
  command: 'powershell',
  args: 'Get-PnpDevice',
  stdout: `${JSON.stringify(devices.length === 1 ? devices[0] : devices)}\r\n`,
})
const gone = { success: true, matched: true, isPhantom: true, matchedName: 'Laser' }
const failure = (error: string) => ({ success: false, matched: false, isPhantom: false, error })

// Code 45 or the status "unknown", in any case of letters, makes a device gone, even if the status
// beside the code says OK. A longer name is no match. A list without any named device is a
// failure, so it does not prove that the printer is missing.
test.each<[string, CommandFault, object]>([
  ['with code 45', lists({ FriendlyName: 'Laser ', Status: 'OK', Problem: 45 }), gone],
  ['unknown', lists({ FriendlyName: 'Laser', Status: 'unknown', Problem: null }), gone],
  [
    'of a longer name',
    lists({ FriendlyName: 'Laser 2', Status: 'Unknown', Problem: 45 }),
    { success: true, matched: false, isPhantom: false },
  ],
  ['without a name', lists({ FriendlyName: null }, {}), failure('PnP 设备列表为空')],
  ['missing', lists(), failure('PnP 设备列表为空')],
  ['not told', { command: 'powershell', stdout: '' }, failure('PnP 查询无输出')],
  ['unreadable', { command: 'powershell', stdout: 'Status  Name' }, failure('PnP 输出解析失败')],
  [
    'refused',
    { command: 'powershell', startError: 'EPERM' },
    { ...failure(''), error: expect.stringContaining('EPERM') },
  ],
])('a device that is %s', async (_how, fault, answer) => {
  installPrinters({ name: 'Other' })
  addCommandFault(pc.windows, fault)
  // Answers about devices are kept for 20 seconds. A minute later, what an earlier row found out
  // about "Laser" no longer counts.
  vi.setSystemTime(Date.now() + 60_000)
  expect(await getPrinterPnPStatus('Laser')).toMatchObject(answer)
})

test('a printer that was plugged into another port is present', async () => {
  // The device remembered from the earlier port must not make the printer count as gone while the
  // one on USB002 is present.
  installPrinters({ name: 'Moved', port: 'USB002', earlierPorts: ['USB001'] })
  addCommandFault(pc.windows, { command: 'cscript', startError: 'EPERM' })
  expect(await getPrinterPnPStatus('Moved')).toMatchObject({ matched: true, isPhantom: false })
})

test.each([
  ['getPrinterStatusFast', 3000, 'cscript'],
  ['getCimPrinterStatus', 5000, 'powershell'],
  ['getPrinterPnPStatus', 20_000, 'cscript'],
] as const)('%s keeps an answer for %i ms, and no failure', async (operation, life, command) => {
  const ask = WindowsCommonUtils[operation]
  const name = `Kept by ${operation}`
  const hosts = (asked: string) => commandsDuring(() => ask(asked))
  installPrinters({ name })
  addCommandFault(pc.windows, { command: 'cscript', startError: 'EPERM' })
  addCommandFault(pc.windows, { command: 'powershell', startError: 'EPERM' })
  // With both hosts refused no query can succeed. That a command runs right afterwards, with the
  // clock unmoved, shows that the failure was not kept.
  expect((await ask(name)).success).toBe(false)
  changeWindowsState(pc.windows, 'faults', () => [])

  expect(await hosts(name)).toEqual([command])
  vi.setSystemTime(Date.now() + life - 1)
  // One millisecond before its end the answer still holds, also for the name in capitals with a
  // blank in front. At exactly the full time, a step later, Windows is asked again.
  expect(await hosts(` ${name.toUpperCase()}`)).toEqual([])
  vi.setSystemTime(Date.now() + 1)
  expect(await hosts(name)).toEqual([command])
  // The PC's clock was set back.
  vi.setSystemTime(Date.now() - 3_600_000)
  // An answer that seems to come from the future is not used. Otherwise it would stay for an hour
  // longer than meant.
  expect(await hosts(name)).toEqual([command])
})

test('ten printers asked at once start two script hosts', async () => {
  silence()
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockReturnValue(false)
  const names = Array.from({ length: 10 }, (_, at) => `Printer ${at}`)
  installPrinters(...names.map((name) => ({ name })))
  // The checks start together without waiting for one another, so their questions can share a
  // script host instead of starting at least one per printer.
  const commands = await commandsDuring(async () => {
    const verdicts = await Promise.all(
      names.map((name) => WindowsCommonUtils.checkPrinterErrors(name)),
    )
    expect(verdicts.every(({ success, canContinue }) => success && canContinue)).toBe(true)
  })
  expect(commands).toEqual(['cscript', 'cscript'])
})

test.each([
  ['cscript', 8000, getPrinterStatusFast, 'cscript 执行超时'],
  ['powershell', 8000, getCimPrinterStatus, '无法查询打印机状态: Slow'],
  [
    'powershell',
    5000,
    WindowsCommonUtils.getPrintJobs,
    'powershell.exe did not end within 5000 ms',
  ],
] as const)('a %s that hangs is killed after %i ms', async (command, limit, ask, error) => {
  // A real process is needed here, since the test watches whether its pid is still alive.
  answerInProcess(false)
  addCommandFault(pc.windows, { command, hang: true })
  const answer = ask('Slow')
  const host = () =>
    readWindowsState(pc.windows, 'processes').find(
      ({ name, pid }) => name === `${command}.exe` && runsOnThisPc(pid),
    )
  // Polling would wind the clock on, and with it the limit.
  while (!host()) await new Promise(setImmediate)
  const pid = host()?.pid ?? 0
  // For a limit of 8000 ms the host must still run after 7999 and is killed by the one millisecond
  // that follows.
  vi.advanceTimersByTime(limit - 1)
  expect(runsOnThisPc(pid)).toBe(true)
  vi.advanceTimersByTime(1)
  expect(await answer).toMatchObject({ success: false, error })
  // The process may take a moment to disappear after the answer. Polling does no harm now, as the
  // limit has already passed.
  await expect.poll(() => runsOnThisPc(pid)).toBe(false)
})

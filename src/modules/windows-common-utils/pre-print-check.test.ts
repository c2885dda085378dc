/*
 * Checks the verdict given before a print job, which blocks the job or lets it pass, on a
 * simulated PC whose printers are put into one state after another. The same printer is judged by
 * two sources: "legacy" asks Windows through script hosts, "go" relies on what the watch helper
 * last reported, and a mocked switch picks between them. Verdicts are shortened to one line of
 * text, so that a table row can hold the expected one. Because answers are kept for a while, the
 * tests move the clock by hand before they ask again. Command faults are cleared after each test.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { changePrinter, printerNow } from '../../../sim/printers'
import type { InstalledPrinter, PrinterState } from '../../../sim/printers/fresh'
import { printFile } from '../../../sim/printers/print-system.cjs'
import { testPages } from '../../../sim/printers/test-page'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault, changeWindowsState, readWindowsState } from '../../../sim/windows/state'
import { printerWatch } from '../../main/printer-watch'
import { silence } from '../test-tools/silence'
import { WindowsCommonUtils } from '.'
import { commandsDuring, installPrinters, stopClock } from './test-tools'

const pc = thisPc()
const { checkPrinterErrors, probePrinterState, testNetworkConnection } = WindowsCommonUtils

/**
 * The mock below reads this variable at the time of the call, so check() can change the source
 * without mocking anew.
 */
let isWatchSource = false
beforeAll(() => {
  answerInProcess()
  stopClock()
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockImplementation(() => isWatchSource)
})
beforeEach(() => void silence())
// A fault left in place would also hit the commands of the tests that follow.
afterEach(() => changeWindowsState(pc.windows, 'faults', () => []))

/** Long enough for Windows to notice everything, and for all caches. */
const passTime = () => vi.setSystemTime(Date.now() + 300_000)

/**
 * Counts on through the whole file, so that a generated name is never used twice and no kept
 * answer or report of an earlier printer is taken for the new one's.
 */
let printers = 0
/** A printer that was fine and then got into a state. */
async function printerIn(state: PrinterState, change: Partial<InstalledPrinter> = {}) {
  // A given name stays, which lets a test put the same printer into its state a second time.
  const name = change.name ?? `Printer ${++printers}`
  installPrinters({ ...change, name })
  passTime()
  installPrinters({ ...change, name, state })
  printerNow(pc, name)
  passTime()
  const { host, helperSays } = printerNow(pc, name)
  // Without a host there are no ports to probe.
  if (!host) return name
  // Whoever is silent is known to be so before the check.
  const ports = [445, 9100].map((port) => testNetworkConnection(host, port))
  // Moving the clock fires only timers that are already set, so both probes must have been started
  // above and may be awaited only afterwards.
  if (helperSays.errorType === 'host_unreachable') vi.advanceTimersByTime(2000)
  await Promise.all(ports)
  return name
}

/**
 * The "go" source runs no commands of its own, so a test has to feed it a report as a line of
 * JSON.
 */
const helperReports = (printer: object) =>
  printerWatch._takeLine(JSON.stringify({ type: 'printer_status', printer }))

/** The verdict, which blocks or lets pass, in short. */
async function check(name: string, source: 'legacy' | 'go') {
  isWatchSource = source === 'go'
  const { success, hasError, canContinue, errorType, errorMessage } = await checkPrinterErrors(name)
  // An error type and a blocked job belong together. Without an error type the job passes, even if
  // nothing could be found out.
  expect([hasError, canContinue]).toEqual(errorType ? [true, false] : [false, true])
  // No error type and no success means that the check came to no answer: { success: false,
  // errorMessage: 'x' } becomes "undecided: x", while a plain success is just "ready".
  const word = errorType ?? (success ? 'ready' : 'undecided')
  return errorMessage ? `${word}: ${errorMessage}` : word
}

const USB = {}
const NETWORK = { port: 'IP_192.168.7.7' }
/**
 * Having a fixed name, this is the same printer in all of its rows. The time that printerIn lets
 * pass keeps the answers of one row out of the next.
 */
const SHARED = { name: '\\\\BACK-OFFICE\\Laser' }

const REMOVED =
  'not_connected: 该打印机已从本机移除或未连接（与系统设置显示一致），请检查打印机与电脑的连接'
const OFFLINE = 'offline: 打印机已脱机'
const AWAY = 'offline: 共享打印机的主机未开机或已断网，打印机无法连接'
/**
 * The legacy check names the host, the watch helper's verdict does not: hostAway('NOBODY') puts
 * "NOBODY" in quotation marks right behind the word for host.
 */
const hostAway = (host: string) => AWAY.replace('主机', `主机"${host}"`)
const JAM = 'hardware_error: 卡纸了，请取出卡住的纸张'
const NO_PAPER = 'hardware_error: 缺纸，请放入纸张'
const LOW_TONER = 'hardware_error: 墨粉不足'
const DOOR_OPEN = 'hardware_error: 打印机前盖或侧盖打开了'

// The two sources agree on paper, toner, jams and doors, but not on a printer that is gone. A USB
// printer without power or cable counts as removed for the queries and as offline for the helper,
// and both block the job.
test.each<[PrinterState, Partial<InstalledPrinter>, legacy: string, go: string]>([
  ['ready', USB, 'ready', 'ready'],
  ['ready', NETWORK, 'ready', 'ready'],
  ['ready', SHARED, 'ready', 'ready'],
  ['switched off', USB, REMOVED, OFFLINE],
  ['switched off', NETWORK, hostAway('192.168.7.7'), AWAY],
  ['switched off', SHARED, OFFLINE, OFFLINE],
  ['cable pulled', USB, REMOVED, OFFLINE],
  ['cable pulled', NETWORK, hostAway('192.168.7.7'), AWAY],
  ['set offline', USB, OFFLINE, OFFLINE],
  ['set offline', NETWORK, OFFLINE, OFFLINE],
  ['set offline', SHARED, OFFLINE, OFFLINE],
  ['jam', USB, JAM, JAM],
  ['jam', SHARED, JAM, JAM],
  ['out of paper', NETWORK, NO_PAPER, NO_PAPER],
  ['low toner', USB, LOW_TONER, LOW_TONER],
  ['door open', USB, DOOR_OPEN, DOOR_OPEN],
  ['host away', SHARED, hostAway('BACK-OFFICE'), AWAY],
  ['removed', USB, REMOVED, REMOVED],
])('a printer that is %s, %j', async (state, printer, legacy, go) => {
  const name = await printerIn(state, printer)
  expect(await check(name, 'legacy')).toBe(legacy)

  helperReports(printerNow(pc, name).helperSays)
  expect(await check(name, 'go')).toBe(go)

  // Where security software forbids the script host, PowerShell gives the same answer.
  addCommandFault(pc.windows, { command: 'cscript', startError: 'EPERM' })
  // Otherwise the answer kept from the first legacy check would be given again, and the refused
  // cscript would go unnoticed.
  passTime()
  await printerIn(state, { ...printer, name })
  expect(await check(name, 'legacy')).toBe(legacy)
})

test('only a print service that is known to be down holds jobs back', async () => {
  const name = await printerIn('ready')
  const { service } = readWindowsState(pc.windows, 'spooler')
  const set = (wanted: string) =>
    changeWindowsState(pc.windows, 'spooler', (spooler) => {
      // Just the wanted state is replaced. The rest comes from the service as it was before either
      // change.
      spooler.service = { ...service, wanted }
    })
  set('stopped')
  passTime()
  helperReports(printerNow(pc, name).helperSays)
  expect(await check(name, 'go')).toBe('undecided: 打印机状态查询失败，暂不拦截')
  const message = '无法查询打印机状态，可能被安全软件拦截，请尝试重启打印后台服务'
  // The message is the same as further down, but here the service is known to be stopped, so the
  // verdict is "offline" and blocks. With the service running and both script hosts refused it is
  // "undecided" and lets the job pass.
  expect(await check(name, 'legacy')).toBe(`offline: ${message}`)

  set('running')
  passTime()
  // Both have to fail, since PowerShell answers where cscript is refused.
  for (const command of ['cscript', 'powershell']) {
    addCommandFault(pc.windows, { command, startError: 'EPERM' })
  }
  expect(await check(name, 'legacy')).toBe(`undecided: ${message}`)
  expect(await probePrinterState(name)).toEqual({
    ...{ state: 'unknown', message, source: 'query_failed', canContinue: true },
    details: { errorType: 'query_failed' },
  })
})

// A row with a reason expects that the check lets the job pass and records why. The detail
// "toString" is a word that every plain object inherits, so looking it up must lead to the general
// message and not to a function.
test.each<[report: object | undefined, verdict: string, reason?: string]>([
  [undefined, 'undecided: 打印机状态初始化中，暂不拦截', 'no_pool'],
  [{ state: 'unknown' }, 'undecided: 打印机状态查询失败，暂不拦截', 'unknown'],
  [{ state: 'offline' }, 'undecided: 打印机状态无法识别，暂不拦截', 'unrecognized'],
  [{ state: 'error', errorType: 'hardware_error' }, 'hardware_error: 硬件出现问题'],
  [
    { state: 'error', errorType: 'hardware_error', errorDetail: 'toString' },
    'hardware_error: 硬件出现问题',
  ],
  [{ state: 'error', errorType: 'offline' }, OFFLINE],
])('the watch helper reports %j', async (report, verdict, reason) => {
  // Drops calls that earlier rows may have left on the spy, as the list compared below must hold
  // this row's alone.
  const recordFallback = vi.spyOn(printerWatch, 'recordFallback').mockReset()
  const name = `Reported ${++printers}`
  if (report) helperReports({ name, ...report })
  const commands = await commandsDuring(async () => expect(await check(name, 'go')).toBe(verdict))
  // The two sources never mix.
  expect(commands).toEqual([])
  expect(recordFallback.mock.calls).toEqual(reason ? [[name, reason]] : [])
})

test('a watch helper that failed, or has not been heard for long, holds nothing back', async () => {
  const name = await printerIn('jam')
  helperReports(printerNow(pc, name).helperSays)
  // Blanks around the name do not keep the report from being found.
  expect(await check(` ${name} `, 'go')).toBe(JAM)
  // After 31 minutes the report is too old to count, so even a jam no longer blocks.
  vi.setSystemTime(Date.now() + 31 * 60_000)
  expect(await check(name, 'go')).toBe('undecided: 打印机状态数据过期，暂不拦截')
  // The report is still too old here, yet the reason changes: being degraded is told first. The
  // flag is set back below because the tests share this one object.
  printerWatch.degraded = true
  expect(await check(name, 'go')).toBe('undecided: 打印机状态服务降级中，暂不拦截')
  printerWatch.degraded = false
  const fault = new Error('on purpose')
  vi.spyOn(printerWatch, 'getPrinterState').mockImplementationOnce(() => {
    throw fault
  })
  const message = '检查打印机状态时系统出错，不影响打印，将继续尝试'
  expect(await check(name, 'go')).toBe(`undecided: ${message}`)
})

test('a network printer that takes no connection beside its job is there', async () => {
  // The page takes ten minutes and the clock moves by 7.5 seconds in this test, so the printer is
  // busy with it to the end.
  const name = await printerIn('ready', { ...NETWORK, pageMs: 600_000, spoolMs: 0 })
  const file = path.join(pc.temp, 'page.pdf')
  fs.writeFileSync(file, await testPages())
  expect(await check(name, 'legacy')).toBe('ready')
  await printFile(['-print-to', name, '-silent', file])
  // Its state of a moment ago is still kept, that of its ports no longer.
  vi.setSystemTime(Date.now() + 2500)
  // A reading of the state is kept for 3000 ms and thus still holds after 2500, while the ports
  // must now be probed again.
  WindowsCommonUtils._networkProbeCache.clear()
  expect(await check(name, 'legacy')).toBe('ready')
  // A refused connection is an answer too: the host is there, so the printer may not be called
  // offline.
  expect(await testNetworkConnection('192.168.7.7', 9100)).toMatchObject({ reason: 'ECONNREFUSED' })
  changePrinter(pc, name, { state: 'jam' })
  // Outlasts the kept reading, without which the jam would not be seen yet.
  vi.setSystemTime(Date.now() + 5000)
  expect(await check(name, 'legacy')).toBe(JAM)
})

// These printers are not installed, so the verdict rests on the reading alone. An error state does
// not always block: 2 and 12 pass with status 1, whereas 9 blocks although status 3 goes with it.
test.each<[reading: object, verdict: string]>([
  [{ PrinterStatus: 2 }, OFFLINE],
  [{ PrinterStatus: 6 }, OFFLINE],
  [{ PrinterStatus: 7, DetectedErrorState: 4 }, OFFLINE],
  [{ PrinterStatus: 7, PortName: '\\\\NOBODY\\Laser' }, hostAway('NOBODY')],
  [{ PrinterStatus: null, WorkOffline: 1 }, OFFLINE],
  [{ PrinterStatus: 1, DetectedErrorState: 2 }, 'ready'],
  [{ PrinterStatus: 1, DetectedErrorState: 12 }, 'ready'],
  [{ PrinterStatus: 3, DetectedErrorState: 9 }, 'hardware_error: 打印机连接断开'],
])('Windows reads %j', async (reading, verdict) => {
  addCommandFault(pc.windows, { command: 'cscript', startError: 'EPERM' })
  // The first part reports an error and the second has a warning before its JSON, so the reading
  // has to be found behind both.
  const stdout = `---CIM_SPLIT---ERR_CIM\n---WMI_SPLIT---\nWARNING: slow\n${JSON.stringify(reading)}\n`
  addCommandFault(pc.windows, { command: 'powershell', args: 'Win32_Printer', stdout })
  expect(await check(`Read ${++printers}`, 'legacy')).toBe(verdict)
})

// The last column counts runs of nbtstat. A host name with an ampersand or a leading dash is not
// handed to a command, nor is a plain address, and a silent host of this kind counts as away.
test.each<[name: string, change: Partial<InstalledPrinter>, verdict: string, lookUps: number]>([
  // It lets nobody in, but it is there.
  ['\\\\QUIET-PC\\Laser', { ports: [] }, 'ready', 1],
  ['\\\\GONE-PC\\Laser', { answers: 'refused' }, hostAway('GONE-PC'), 1],
  ['\\\\A&calc\\Laser', { ports: [] }, hostAway('A&calc'), 0],
  ['\\\\-R\\Laser', { ports: [] }, hostAway('-R'), 0],
  ['By address', { port: 'IP_10.0.0.5', ports: [] }, hostAway('10.0.0.5'), 0],
])('the host of %s, %j, is asked for its name', async (name, change, verdict, lookUps) => {
  await printerIn('ready', { name, ...change })
  const commands = await commandsDuring(async () =>
    expect(await check(name, 'legacy')).toBe(verdict),
  )
  expect(commands.filter((command) => command === 'nbtstat')).toHaveLength(lookUps)
})

import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { printerNow } from '../../../sim/printers'
import type { InstalledPrinter, PrinterState } from '../../../sim/printers/fresh'
import { printFile } from '../../../sim/printers/print-system.cjs'
import { testPages } from '../../../sim/printers/test-page'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault, changeWindowsState, readWindowsState } from '../../../sim/windows/state'
import { printerWatch } from '../../main/printer-watch'
import { silence } from '../test-tools/silence'
import { WindowsCommonUtils } from '../windows-common-utils'
import { installPrinters, stopClock } from '../windows-common-utils/test-tools'
import { PrinterHealthChecker } from '.'

const pauses = vi.hoisted((): number[] => [])
vi.mock('../../shared/time-limit', async (original) => ({
  ...(await original<object>()),
  delay: async (pause: number) => void pauses.push(pause),
}))

const pc = thisPc()
let checker: PrinterHealthChecker
let isWatchSource = false

beforeAll(() => {
  answerInProcess()
  stopClock()
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockImplementation(() => isWatchSource)
})
beforeEach(() => {
  silence()
  isWatchSource = false
  pauses.length = 0
  checker = new PrinterHealthChecker()
})
afterEach(() => changeWindowsState(pc.windows, 'faults', () => []))

/** Long enough for Windows to notice everything, and for all caches. */
const passTime = () => vi.setSystemTime(Date.now() + 300_000)

/** A printer that was fine and then got into a state. */
async function printerIn(state: PrinterState, change: Partial<InstalledPrinter> = {}) {
  const printer = { name: 'Laser', ...change }
  installPrinters(printer)
  passTime()
  installPrinters({ ...printer, state })
  printerNow(pc, printer.name)
  passTime()
  const { host, helperSays } = printerNow(pc, printer.name)
  if (!host) return printer.name
  // Whoever is silent is known to be so before the look.
  const ports = [445, 9100].map((port) => WindowsCommonUtils.testNetworkConnection(host, port))
  if (helperSays.errorType === 'host_unreachable') vi.advanceTimersByTime(2000)
  await Promise.all(ports)
  return printer.name
}

/** As an answer in short. */
async function look(name: string) {
  const { status, details } = await checker.detectWindowsPrinterStatus(name)
  return [status, details.type, details.message].filter(Boolean).join(' ')
}

const USB = {}
const NETWORK = { port: 'IP_192.168.7.7' }
const SHARED = { name: '\\\\BACK-OFFICE\\Laser' }

const sampled = (status: string) =>
  `pending_normal pending_confirm_sampling 多次探测中(1/2次${status}状态一致)，等待更多样本`
const READY = [
  sampled('normal'),
  'normal confirmed_after_multi_probe 多次探测确认(2次normal状态一致)',
  'normal watch_pool',
]
const DOUBTFUL = [
  sampled('pending_normal'),
  'offline confirmed_pending_as_offline 多次探测确认pending_normal，判定为离线',
]
const REMOVED =
  'offline not_connected 该打印机已从本机移除或未连接（与系统设置显示一致），请检查打印机与电脑的连接'
const OFFLINE = 'offline offline 打印机脱机'
const SHARE_OFFLINE = 'offline offline 打印机已脱机，请检查打印机电源及与主机的连接'
const SET_OFFLINE = 'offline offline 打印机已脱机'
const AWAY = 'offline offline 共享打印机的主机未开机或已断网，打印机无法连接'
const FAULT = 'error hardware_error 打印机硬件异常'
const hostAway = (host: string) =>
  `offline host_unreachable 共享打印机宿主"${host}"未开机或网络不可达`

/** The helper reports the printer, and is believed. */
async function lookByHelper(name: string) {
  isWatchSource = true
  const helperSays = { type: 'printer_status', printer: printerNow(pc, name).helperSays }
  printerWatch._takeLine(JSON.stringify(helperSays))
  const answer = await look(name)
  isWatchSource = false
  return answer
}

/** What a first look says, what a second one, and what the watch helper; one answer: the same twice. */
test.each<[PrinterState, Partial<InstalledPrinter>, string[]]>([
  ['ready', USB, READY],
  ['ready', NETWORK, READY],
  ['ready', SHARED, READY],
  // The name under which this PC shares it is no host.
  ['ready', { shareName: 'Front_Desk' }, READY],
  ['switched off', USB, [REMOVED, REMOVED]],
  ['switched off', NETWORK, [hostAway('192.168.7.7'), AWAY]],
  ['switched off', SHARED, [SHARE_OFFLINE, SET_OFFLINE]],
  ['cable pulled', USB, [REMOVED, REMOVED]],
  ['cable pulled', NETWORK, [hostAway('192.168.7.7'), AWAY]],
  ['set offline', USB, [OFFLINE, SET_OFFLINE]],
  ['set offline', NETWORK, [OFFLINE, SET_OFFLINE]],
  ['set offline', SHARED, [SHARE_OFFLINE, SET_OFFLINE]],
  ['jam', USB, ['error hardware_error 卡纸', FAULT]],
  ['jam', SHARED, ['error hardware_error 卡纸', FAULT]],
  ['out of paper', NETWORK, ['error hardware_error 缺纸', FAULT]],
  ['low toner', USB, ['error hardware_error 墨粉不足', FAULT]],
  ['door open', USB, ['error hardware_error 盖子打开', FAULT]],
  ['unknown fault', USB, [...DOUBTFUL, FAULT]],
  ['unknown fault', SHARED, [...DOUBTFUL, FAULT]],
  ['host away', SHARED, [hostAway('BACK-OFFICE'), AWAY]],
  ['removed', USB, [REMOVED, REMOVED]],
])('a printer that is %s, %j', async (state, printer, [first, ...others]) => {
  const name = await printerIn(state, printer)
  const second = others.length === 2 ? others[0] : first
  expect([await look(name), await look(name)]).toEqual([first, second])

  expect(await lookByHelper(name)).toBe(others.at(-1))

  // Where security software forbids the script host, PowerShell gives the same answer.
  checker = new PrinterHealthChecker()
  addCommandFault(pc.windows, { command: 'cscript', startError: 'EPERM' })
  expect(await look(name)).toBe(first)
})

test('a network printer that takes no connection beside its job is there', async () => {
  const name = await printerIn('ready', { ...NETWORK, pageMs: 600_000, spoolMs: 0 })
  const file = path.join(pc.temp, 'page.pdf')
  fs.writeFileSync(file, await testPages())
  await printFile(['-print-to', name, '-silent', file])
  vi.setSystemTime(Date.now() + 60_000)
  expect([await look(name), await look(name)]).toEqual(READY.slice(0, 2))
})

test('a printer that was deleted is asked for three times', async () => {
  await printerIn('uninstalled')
  expect(await look('Laser')).toBe('offline not_found 系统中未找到该打印机')
  expect(pauses).toEqual([2000, 2000])
  expect(await lookByHelper('Laser')).toBe('unknown watch_unknown Watch 信源状态不可用（unknown）')
})

test('with the spooler stopped nobody can tell', async () => {
  await printerIn('ready')
  const { service } = readWindowsState(pc.windows, 'spooler')
  const set = (wanted: string) =>
    changeWindowsState(pc.windows, 'spooler', (spooler) => {
      spooler.service = { ...service, wanted }
    })
  set('stopped')
  passTime()
  expect(await look('Laser')).toBe(
    'unknown query_failed 快通道查询无输出或失败，无法获取打印机状态',
  )
  expect(await lookByHelper('Laser')).toBe('unknown watch_unknown Watch 信源状态不可用（unknown）')
  set('running')
})

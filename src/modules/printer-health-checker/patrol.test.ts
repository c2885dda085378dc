import fs from 'node:fs'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '../../../sim/cloud'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault, changeWindowsState } from '../../../sim/windows/state'
import { SHARED_API_CONFIG } from '../../shared/api-client'
import type { PrintTask } from '../../shared/records/print-task'
import { silence } from '../test-tools/silence'
import { installPrinters } from '../windows-common-utils/test-tools'
import { PrinterHealthChecker } from '.'
import type { ProbeResult, ProbeStatus, StorePrinter } from './types'

vi.mock('../../shared/time-limit', async (original) => ({
  ...(await original<object>()),
  delay: async () => {},
}))

const pc = thisPc()
const DEVICE = 'a'.repeat(64)
const laser = { id: 7, name: 'Laser', _dbType: 'mobile' } as StorePrinter
let cloud: Cloud
let checker: PrinterHealthChecker
let queue: PrintTask[]
let watched: string[]
/** what the next looks at a printer find; the last one stays */
let looks: ProbeStatus[]

beforeAll(async () => {
  answerInProcess()
  cloud = await startCloud()
  SHARED_API_CONFIG.BASE_URL = cloud.url
})
afterAll(() => cloud.stop())
beforeEach(() => {
  silence()
  queue = []
  watched = []
  looks = ['normal']
  installPrinters({ name: 'Laser' })
  cloud.store.printers = cloud.store.printers
    .slice(0, 1)
    .map((one) => ({ ...one, id: 7, name: 'Laser' }))
  cloud.store.photo_printers = []
  checker = createChecker()
})
afterEach(() => {
  checker.stop()
  fs.rmSync(checker._offlineStateFilePath, { force: true })
  changeWindowsState(pc.windows, 'faults', () => [])
  vi.useRealTimers()
})

function createChecker() {
  const created = new PrinterHealthChecker({
    deviceUniqueId: DEVICE,
    queueHandler: {
      readQueueFile: () => ({ queue }),
      _isAbnormalMonitorActive: (name) => watched.includes(name),
      _startAbnormalPrinterMonitor: (name) => void watched.push(name),
    },
  })
  created._detectPrinterStatus = async (): Promise<ProbeResult> => {
    const status = (looks.length > 1 ? looks.shift() : looks[0]) ?? 'unknown'
    return { status, details: { type: `type_${status}`, message: `says ${status}` } }
  }
  return created
}

const reported = async () => {
  const { body } = await cloud.awaitRequest('/print/printer/health-report')
  return body?.printers
}
const entry = { name: 'Laser', printer_id: 7, db_type: 'mobile' }
const bad = (type: string, message = `says ${type}`) => ({
  ...entry,
  error_type: type.includes('_') ? type : `type_${type}`,
  error_message: message,
})

test.each<[string, ProbeStatus[], object | null, string]>([
  ['normal', ['normal'], { online: entry }, 'normal'],
  ['offline', ['offline'], { offline: bad('offline') }, 'offline'],
  ['offline offline', ['offline'], null, 'offline'],
  ['error', ['error'], { error: bad('error') }, 'error'],
  ['offline error', ['error'], null, 'error'],
  ['error offline', ['offline'], { offline: bad('offline') }, 'offline'],
  ['unknown', ['unknown'], { offline: bad('detection_unknown', 'says unknown') }, 'offline'],
  ['error unknown', ['unknown'], null, 'offline'],
  ['unknown, then normal', ['unknown', 'normal'], { online: entry }, 'normal'],
  [
    'offline pending, then offline',
    ['pending_normal', 'pending_normal', 'offline'],
    { offline: bad('offline') },
    'offline',
  ],
  [
    'pending',
    ['pending_normal'],
    { offline: bad('pending_confirm_failed', 'says pending_normal') },
    'offline',
  ],
])('a printer that was and is %s', async (history, found, finding, state) => {
  const before = history.split(' ')
  if (before.length > 1 && !history.includes('unknown,')) {
    checker.lastReportedState.set('db_7', before[0] as 'offline')
  }
  looks = found
  expect(await checker._checkSinglePrinter(laser, [{ name: 'Laser' }])).toEqual(finding)
  expect(checker.lastReportedState.get('db_7')).toBe(state)
  expect(checker.isPrinterOffline('7')).toBe(state !== 'normal')
})

test('a round tells the cloud, marks the printer and has it watched; the marks outlast the program', async () => {
  looks = ['offline']
  await checker._performCheck()
  expect(await reported()).toEqual({ offline: [bad('offline')], online: [] })
  expect(watched).toEqual(['Laser'])

  checker = createChecker()
  const mark = { offline: true, reason: 'says offline', offlineAt: expect.any(Number) }
  expect(checker.getAllOfflineState()).toEqual({ 7: mark })
  looks = ['normal']
  await checker._performCheck()
  expect(await reported()).toEqual({ offline: [], online: [entry] })
  expect(checker.getAllOfflineState()).toEqual({})
  expect(cloud.notes).toEqual([])
})

test('a lost report is told again, and a failed query starts no watch', async () => {
  cloud.answer('/print/printer/health-report', { status: 500, times: 2 })
  looks = ['unknown']
  await checker._performCheck()
  await reported()
  await reported()
  await expect.poll(() => checker.lastReportedState.size).toBe(0)
  await checker._performCheck()
  const lost = bad('detection_unknown', 'says unknown')
  expect(await reported()).toEqual({ offline: [lost], online: [] })
  expect(watched).toEqual([])
})

test('a PC without printers has them all unavailable, but a failed query says nothing', async () => {
  installPrinters({ name: 'Microsoft Print to PDF' })
  addCommandFault(pc.windows, { command: 'cscript', startError: 'EPERM' })
  await checker._performCheck()
  expect(checker.getAllOfflineState()).toEqual({})

  changeWindowsState(pc.windows, 'faults', () => [])
  await checker._performCheck()
  const lost = bad('system_no_printer', '系统未检测到任何打印机')
  expect(await reported()).toEqual({ offline: [lost], online: [] })
  expect([watched, checker.isPrinterOffline(7)]).toEqual([['Laser'], true])
})

test('a patrol that found no cloud begins when the link is back, and never after its end', async () => {
  cloud.answer('/print/*', { status: 500, body: { success: false } })
  await expect(checker.start()).rejects.toThrow('not bound')
  expect(checker.isRunning).toBe(false)
  cloud.answer('/print/*')
  checker.onTerminalReconnect()
  expect(await reported()).toEqual({ offline: [], online: [entry] })

  const other = createChecker()
  const starting = other.start()
  other.stop()
  await starting
  other.onTerminalReconnect()
  expect([other.isRunning, other.timerHandle]).toEqual([false, null])
})

test('the first printer of a shop is patrolled without a new start', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  const { printers } = cloud.store
  cloud.store.printers = []
  const round = vi.spyOn(checker, '_performCheck')
  await checker.start()
  await round.mock.results[0]?.value
  cloud.store.printers = printers
  await vi.waitUntil(() => checker.timerHandle, { timeout: 60_000 })
  vi.advanceTimersByTime(checker.checkIntervalMs)
  expect(await reported()).toEqual({ offline: [], online: [entry] })
})

test('a network that is later than the PC takes no mark of the last run away, one that breaks does', async () => {
  checker._markPrinterOffline(7, 'off since yesterday')
  const mark = checker.getAllOfflineState()
  checker = createChecker()
  checker.startAnew = async () => {}
  checker.onTerminalReconnect()
  expect(checker.getAllOfflineState()).toEqual(mark)
  checker._markPrinterOffline(8, 'found while the network was away')
  checker.onTerminalReconnect()
  expect(checker.getAllOfflineState()).toEqual({})
})

test('a link that comes back while the patrol tries to start gives it another start', async () => {
  cloud.answer('/print/*', { status: 500, body: { success: false }, times: 3 })
  const starting = checker.start()
  checker.onTerminalReconnect()
  await expect(starting).rejects.toThrow('not bound')
  expect(await reported()).toEqual({ offline: [], online: [entry] })
})

test('a busy shop is patrolled in every tenth round', async () => {
  const check = vi.spyOn(checker, '_checkSinglePrinter')
  queue = [{ id: 'a', status: 'received' }]
  for (let round = 1; round < 10; round++) await checker._performCheck()
  expect(check).not.toHaveBeenCalled()
  await checker._performCheck()
  expect(check).toHaveBeenCalledOnce()
})

test('a shop whose last order waits in Windows for its paper is patrolled', async () => {
  const check = vi.spyOn(checker, '_checkSinglePrinter')
  const note = { document: '', pageCount: 1, ids: [1], isWhole: true, items: [0], hasCover: false }
  const wholeSince = new Date(0).toISOString()
  queue = [{ id: 'a', status: 'processing', items: [{}], handedOver: [{ ...note, wholeSince }] }]
  await checker._performCheck()
  expect(check).toHaveBeenCalledOnce()
})

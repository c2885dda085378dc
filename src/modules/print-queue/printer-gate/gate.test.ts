import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../../sim/pc'
import { printerNow } from '../../../../sim/printers'
import type { InstalledPrinter, PrinterState } from '../../../../sim/printers/fresh'
import { answerInProcess } from '../../../../sim/windows/child-processes.cjs'
import { printerWatch } from '../../../main/printer-watch'
import { delay } from '../../../shared/time-limit'
import { LOG_ACTIONS } from '../../base/local-logger'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { PrinterHealthChecker } from '../../printer-health-checker'
import { silence } from '../../test-tools/silence'
import { untilIdle, windUntilDone } from '../../test-tools/wind-on'
import { commandsDuring, installPrinters } from '../../windows-common-utils/test-tools'

const pc = thisPc()
let isWatchSource = false
/** Goes on from test to test, or what Windows answered in the last one would seem new. */
let now = Date.now()
beforeAll(() => answerInProcess())
beforeEach(() => {
  vi.useFakeTimers({ now })
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockImplementation(() => isWatchSource)
})
afterEach(() => {
  now = Date.now() + 60_000
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const pass = (seconds: number) => windUntilDone(delay(seconds * 1000))

let installed = 0
/** A printer on this PC, which changes as one tells it; the watch helper follows it. */
function install(setup: Partial<InstalledPrinter>) {
  const name = `${setup.name ?? ''}Printer ${++installed}`
  const change = async (state: PrinterState, seconds: number) => {
    installPrinters({ ...setup, name, state }, { name: 'Another', port: 'USB009' })
    printerNow(pc, name)
    await pass(seconds)
    const { helperSays } = printerNow(pc, name)
    printerWatch._takeLine(JSON.stringify({ type: 'printer_status', printer: helperSays }))
    if (isWatchSource) await windUntilDone(printerWatch._recoverOffline())
    await untilIdle()
  }
  return { name, change }
}

/** A printer that got into a state a minute ago, a gate, and orders for it. */
async function prepare(setup: Partial<InstalledPrinter>, state: PrinterState) {
  const { name, change } = install(setup)
  const logger = silence()
  const handler = new AutoPrintQueueHandlerV2()
  handler.printerHealthChecker = new PrinterHealthChecker()
  await change('ready', 60)
  await change(state, 60)
  const order = async () => {
    vi.mocked(logger.warn).mockClear()
    const start = Date.now()
    const { pass, status } = await windUntilDone(handler._resolvePrinterHealthGate(name))
    const lines = vi.mocked(logger.warn).mock.calls
    const decision = lines.find(([action]) => action === LOG_ACTIONS.GATE_DECISION)?.[1]
    return { pass, status, seconds: (Date.now() - start) / 1000, source: decision?.source }
  }
  return { handler, name, change, order }
}

const USB = {}
const TCP = { port: 'IP_192.168.7.7' }
const SHARED = { name: '\\\\BACK-OFFICE\\' }
const PAUSED = { windowsQueue: 'paused' } as const

/** Where the answers to the next order and to one 13 s later come from; the log repeats itself rarely. */
const NEXT = {
  legacy: { passes: 'cache_pass, cache_pass', refused: 'cache_block, monitor_shortcut' },
  go: { passes: 'uncached, uncached', refused: 'monitor_shortcut, undefined' },
}

// What the first order hears after how many seconds, and how soon after the repair one goes out.
test.each<[PrinterState, Partial<InstalledPrinter>, legacy: string, go: string]>([
  ['ready', USB, 'normal 2', 'normal 0'],
  ['ready', TCP, 'normal 2', 'normal 0'],
  ['ready', SHARED, 'normal 2', 'normal 0'],
  ['ready', PAUSED, 'normal 0', 'normal 0'],
  ['ready', { ...SHARED, ...PAUSED }, 'normal 0', 'normal 0'],
  ['jam', PAUSED, 'error 0, back 4', 'error 0, back 4'],
  ['jam', USB, 'error 0, back 6', 'error 0, back 4'],
  ['jam', TCP, 'error 0, back 6', 'error 0, back 4'],
  ['jam', SHARED, 'error 0, back 6', 'error 0, back 4'],
  ['switched off', USB, 'not_connected 0, back 10', 'not_connected 0, back 8'],
  ['switched off', TCP, 'offline 9, back 14', 'offline 4.5, back 4'],
  ['switched off', SHARED, 'offline 4.5, back 6', 'offline 4.5, back 4'],
  ['cable pulled', USB, 'not_connected 0, back 10', 'not_connected 0, back 8'],
  ['cable pulled', TCP, 'offline 9, back 14', 'offline 4.5, back 4'],
  ['set offline', USB, 'offline 4.5, back 6', 'offline 4.5, back 6'],
  ['set offline', TCP, 'offline 4.5, back 6', 'offline 4.5, back 6'],
  ['host away', SHARED, 'offline 9, back 3', 'offline 4.5, back 4'],
  ['removed', USB, 'not_connected 0, back 10', 'not_connected 0, back 8'],
])('a printer that is %s, %j', async (state, setup, legacy, go) => {
  for (const [source, expected] of Object.entries({ legacy, go })) {
    isWatchSource = source === 'go'
    const { handler, name, change, order } = await prepare(setup, state)
    const revived = vi.spyOn(handler, '_reviveFailedTasksForPrinter').mockResolvedValue(0)
    const first = await order()
    let story = `${first.status} ${first.seconds}`

    const next = [await order()]
    await pass(13)
    next.push(await order())
    expect(next.map((one) => [one.pass, one.seconds])).toEqual(Array(2).fill([first.pass, 0]))
    const sources = NEXT[source as 'legacy' | 'go'][first.pass ? 'passes' : 'refused']
    expect(next.map((one) => `${one.source}`).join(', ')).toBe(sources)

    if (!first.pass) {
      expect(revived).not.toHaveBeenCalled()
      const start = Date.now()
      while (handler._isAbnormalMonitorActive(name)) await change('ready', 1)
      expect(revived).toHaveBeenCalledOnce()
      expect(await order()).toMatchObject({ pass: true })
      story += `, back ${(Date.now() - start) / 1000}`
    }
    expect(story).toBe(expected)
  }
})

const fault = { legacy: 'error 0', go: 'error 0' }

test.each<[PrinterState, first: { legacy: string; go: string }]>([
  // These two still print, but Windows names them in one breath with the others.
  ['low paper', fault],
  ['low toner', fault],
  ['out of paper', fault],
  ['out of toner', fault],
  ['door open', fault],
  ['output full', fault],
  ['needs service', fault],
  ['unknown fault', { legacy: 'pending_normal 2', go: 'error 0' }],
  ['uninstalled', { legacy: 'offline 8.5', go: 'probe_failed 2' }],
])('nothing goes to a printer that is %s', async (state, first) => {
  for (const [source, expected] of Object.entries(first)) {
    isWatchSource = source === 'go'
    const { status, seconds } = await (await prepare(USB, state)).order()
    expect(`${status} ${seconds}`).toBe(expected)
  }
})

test('while a pass is kept, orders start no process', async () => {
  isWatchSource = false
  const { handler, name, order } = await prepare(TCP, 'ready')
  expect(await order()).toMatchObject({ pass: true, source: 'uncached' })
  const commands = await commandsDuring(async () => {
    for (const seconds of [0, 30, 29]) {
      await pass(seconds)
      expect(await order()).toMatchObject({ source: 'cache_pass' })
      expect(await windUntilDone(handler._printerGateCheck(name))).toMatchObject({ success: true })
    }
  })
  expect(commands).toEqual([])
  await pass(1)
  expect(await order()).toMatchObject({ source: 'uncached' })
})

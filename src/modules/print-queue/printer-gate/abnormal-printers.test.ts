/*
 * Tests the handler's side of the printer watch: what a handover clears, which events reach the
 * operator's log, and how often alerts and breaker notices go out. A real handler runs on fake
 * time, while the Windows probes, the revival of failed orders and the sending to the page are
 * replaced or spied on where a test needs it. The first test takes a watch from start to handover,
 * the next two measure the gaps between alerts, and the last follows the breaker's notices.
 */
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { printerWatch } from '../../../main/printer-watch'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { silence } from '../../test-tools/silence'
import { WindowsCommonUtils } from '../../windows-common-utils'
import type { PrePrintVerdict } from '../../windows-common-utils/types'

const P = 'Front Desk Laser'
const MINUTE = 60_000

let handler: AutoPrintQueueHandlerV2
let logger: ReturnType<typeof silence>
beforeEach(() => {
  vi.useFakeTimers()
  logger = silence()
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockReturnValue(false)
  handler = new AutoPrintQueueHandlerV2()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// The third column lists the reasons with which failed orders are revived. A watch that ran out of
// time revives none.
test.each([
  ['looks well, but is jammed for 40 s', 'False', ['monitor_restore']],
  ['stays offline', 'True', []],
])('a watched printer that %s', async (_name, WorkOffline, revivals) => {
  const jam: PrePrintVerdict = {
    ...{ success: true, hasError: true, canContinue: false, errorType: 'hardware_error' },
    errorMessage: '卡纸了',
  }
  // The offline flag says well from the beginning; only the error check knows of the jam until
  // this moment.
  const repairedAt = Date.now() + 40_000
  vi.spyOn(WindowsCommonUtils, 'getPrinterStatusFastUncached').mockResolvedValue({
    ...{ success: true, data: { WorkOffline }, method: 'cscript_fast' },
  })
  vi.spyOn(WindowsCommonUtils, 'getPrinterPnPStatus').mockResolvedValue({
    ...{ success: true, matched: false, isPhantom: false },
  })
  vi.spyOn(WindowsCommonUtils, 'checkPrinterErrors').mockImplementation(async () =>
    Date.now() < repairedAt ? jam : { ...jam, hasError: false, canContinue: true },
  )
  // The revival fails on purpose: the handover starts it without waiting and must swallow the
  // rejection.
  const revived = vi.spyOn(handler, '_reviveFailedTasksForPrinter').mockRejectedValue(new Error())
  const entry = { result: { pass: false, status: 'offline' } as const, timestamp: Date.now() }
  handler._gateBlockCache.set(P, entry)
  // The cache keeps two keys for a printer, and the handover must delete both.
  for (const key of [P, `health_${P}`]) handler._printerCheckCache.set(key, entry)
  // Gives the breaker failures to forget, so that the zero expected below shows that the handover
  // has reset it.
  for (let failure = 0; failure < 3; failure++) handler._recordPrintFailure(P)

  // No monitor exists before the first start, so a kick must do nothing and not create a watch.
  handler._kickAbnormalMonitor(P)
  expect(handler._isAbnormalMonitorActive(P)).toBe(false)
  handler._startAbnormalPrinterMonitor(P)
  expect(handler._isAbnormalMonitorActive(P)).toBe(true)
  // Longer than the five minutes of a watch, with time to spare for the scan that notices its end.
  await vi.advanceTimersByTimeAsync(6 * MINUTE)

  expect(handler._isAbnormalMonitorActive(P)).toBe(false)
  expect([handler._gateBlockCache.size, handler._printerCheckCache.size]).toEqual([0, 0])
  expect(handler._getPrinterHealth(P)).toMatchObject({ isCircuitOpen: false, consecutiveFails: 0 })
  expect(revived.mock.calls.map(([, reason]) => reason)).toEqual(revivals)
  // Single readings stay out of the operation log, and a refused recovery is told every 30 s.
  const veto = 'monitor_restore_vetoed_by_check'
  // Vetoes are logged at most every 30 s for a printer, so a jam of 40 s leaves two such lines
  // before the recovery.
  expect(vi.mocked(logger.warn).mock.calls.map(([, fields]) => fields?.scene)).toEqual([
    'monitor_start',
    ...(revivals.length ? [veto, veto, 'monitor_restore'] : ['monitor_forced_restore']),
  ])
})

test('a fault is told once in five minutes, each kind for itself', async () => {
  const send = vi.fn()
  // The spoken alert fails each time; the notice to the page and the log line must come all the
  // same.
  const executeJavaScript = vi.fn().mockRejectedValue(new Error('no voice'))
  const isDestroyed = () => false
  handler.mainWindow = {
    ...{ isDestroyed, webContents: { isDestroyed, send, executeJavaScript } },
  } as unknown as BrowserWindow
  handler._printerAliasMap.set(P, '前台')
  const start = Date.now()
  // Minute 4 falls within the five minutes and stays silent; minute 5 is exactly at their end and
  // is told again.
  for (const minutes of [0, 4, 5]) {
    vi.setSystemTime(start + minutes * MINUTE)
    handler._triggerPrinterAlert(P)
    handler._triggerPrinterAlert('Photo Corner', 'exception')
  }
  // The same printer was reported in this very minute, but for another kind of fault, so this one
  // still goes out.
  handler._triggerPrinterAlert(P, 'exception')
  // Lets the rejected promises of the spoken alert settle before the counts are checked.
  await vi.advanceTimersByTimeAsync(0)
  const alert = (minutes: number, errorType: string, printerAlias?: string) => [
    'printer-error-detected',
    {
      printerName: printerAlias ? P : 'Photo Corner',
      ...(printerAlias && { printerAlias }),
      errorType,
      message: `打印机【${printerAlias ?? 'Photo Corner'}】异常`,
      timestamp: start + minutes * MINUTE,
    },
  ]
  // The strict comparison also fails on a `printerAlias` key that is present but undefined, so a
  // printer without an alias must leave the key out.
  expect(send.mock.calls).toStrictEqual([
    alert(0, 'printer_related', '前台'),
    alert(0, 'exception'),
    alert(5, 'printer_related', '前台'),
    alert(5, 'exception'),
    alert(5, 'exception', '前台'),
  ])
  expect(executeJavaScript).toHaveBeenCalledTimes(5)
  expect(logger.warn).toHaveBeenCalledTimes(5)
})

test('what waits for a night calls for somebody ever more rarely', () => {
  const sent = vi.spyOn(handler, '_safeSend')
  const start = Date.now()
  // Calls once for each minute of eight hours and keeps the minutes in which something was sent.
  // The third argument grows along with the clock, as for an order that has waited since minute 0.
  const calls = Array.from({ length: 8 * 60 }, (_, minutes) => minutes).filter((minutes) => {
    // Forgets the previous minute's calls, so that the length below speaks for this minute alone.
    sent.mockClear()
    vi.setSystemTime(start + minutes * MINUTE)
    handler._triggerPrinterAlert(P, 'printer_related', minutes * MINUTE)
    return sent.mock.calls.length
  })
  // The gaps are 5, 5, 10, 20 and 40 minutes, then 60 each time: they widen with the wait but stop
  // growing at an hour.
  expect(calls).toEqual([0, 5, 10, 20, 40, 80, 140, 200, 260, 320, 380, 440])
})

test("the page hears of a breaker's changes", async () => {
  const sent = vi.spyOn(handler, '_safeSend')
  for (let failure = 0; failure < 3; failure++) handler._recordPrintFailure(P)
  await vi.advanceTimersByTimeAsync(MINUTE)
  // Compared as JSON text, so the order of the fields counts as well.
  const notices = sent.mock.calls.map(([channel, payload]) => [channel, JSON.stringify(payload)])
  const notice = (status: string, message: string, timestamp: number) => [
    'printer-health-status-changed',
    JSON.stringify({ printerName: P, status, message, timestamp }),
  ]
  // The first notice bears the time of the third failure, the second the time a minute later,
  // though the test itself never asks to send.
  expect(notices).toEqual([
    notice('circuit_open', '打印机连续失败3次，已暂停打印任务', Date.now() - MINUTE),
    notice('half_open', '打印机已恢复，正在尝试重新打印', Date.now()),
  ])
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { printerWatch } from '../../../main/printer-watch'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import type { PrinterHealthChecker } from '../../printer-health-checker'
import { silence } from '../../test-tools/silence'
import { WindowsCommonUtils } from '../../windows-common-utils'
import type { PrePrintVerdict } from '../../windows-common-utils/types'
import type { GateStatus } from '../types'

const P = '\\\\BACK-OFFICE\\Laser'
const ADDRESS = 'IP_192.168.1.20'

let handler: AutoPrintQueueHandlerV2
/** the connections that were tried */
let tried: string[]
let connection: { open: boolean; reason?: string }
beforeEach(() => {
  vi.useFakeTimers()
  silence()
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockReturnValue(false)
  handler = new AutoPrintQueueHandlerV2()
  tried = []
  connection = { open: true }
  vi.spyOn(WindowsCommonUtils, 'testNetworkConnection').mockImplementation(async (host, port) => {
    tried.push(`${host} ${port}`)
    return { success: connection.open, host, port, ...connection }
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const jobs = (count: number, JobStatus = 'Printing') => {
  const job = { Id: 1, DocumentName: '', JobStatus, SubmittedTime: '', Age: 0 }
  return { success: true, jobs: Array(count).fill(job), count } as const
}

/** What Windows says: a verdict's word, a port, the jobs. */
function windowsSays({ verdict = 'well', port = 'USB001', queue = jobs(0) as object }) {
  const errorType = verdict === 'offline' ? verdict : undefined
  vi.spyOn(WindowsCommonUtils, 'checkPrinterErrors').mockImplementation(async () => {
    if (verdict === 'fails') throw new Error('broken')
    return {
      success: verdict !== 'unasked',
      hasError: Boolean(errorType),
      canContinue: !errorType,
      errorType,
      errorMessage: '说明',
      details: { portName: port },
    } satisfies PrePrintVerdict
  })
  vi.spyOn(WindowsCommonUtils, 'getCimPrinterStatusInternal').mockResolvedValue({
    ...{ success: true, method: 'win32_cim', data: { PortName: port } },
  })
  vi.spyOn(WindowsCommonUtils, 'getPrintJobs').mockResolvedValue(queue as never)
}

const brief = ({
  canContinue,
  status,
  error,
}: {
  canContinue: boolean
  status: string
  error?: string
}) => [canContinue ? 'may print' : 'refused', status, error].filter(Boolean).join(', ')

test.each<[string, Parameters<typeof windowsSays>[0], typeof connection, string]>([
  ['ready', {}, { open: false }, 'may print, ready'],
  ['offline', { verdict: 'offline' }, { open: true }, 'refused, offline, 【Laser】：说明'],
  ['not to be asked', { verdict: 'unasked' }, { open: false }, 'may print, query_failed'],
  [
    'not to be asked, and its host is away',
    { verdict: 'unasked', port: ADDRESS },
    { open: false, reason: 'ECONNREFUSED' },
    'refused, network_unreachable, 【Laser】：网络打印机(192.168.1.20)未响应，可能已关机',
  ],
  [
    'away',
    { port: ADDRESS },
    { open: false, reason: 'timeout' },
    'refused, network_unreachable, 【Laser】：网络打印机(192.168.1.20)连接超时，请检查网线或WiFi',
  ],
  ['busy', { queue: jobs(50, 'Paused') }, { open: true }, 'may print, ready'],
  [
    'very busy',
    { queue: jobs(51) },
    { open: true },
    'refused, queue_busy, 【Laser】：打印队列中还有51个任务没打完，等它打完再发新任务',
  ],
  [
    'stuck',
    { queue: jobs(51, 'Paused') },
    { open: true },
    'refused, queue_error, 【Laser】：打印队列里有卡住的任务，请清除打印队列后重试',
  ],
  [
    'secret about its jobs',
    { queue: { success: false, error: '' } },
    { open: true },
    'may print, ready',
  ],
  ['beyond all checks', { verdict: 'fails' }, { open: true }, 'may print, check_exception'],
])('without the health checker, a printer that is %s', async (_name, says, reached, expected) => {
  windowsSays(says)
  connection = reached
  expect(brief(await handler._printerGateCheck(P))).toBe(expected)
})

test('the port of a printer is looked up every two minutes', async () => {
  windowsSays({ port: ADDRESS })
  await handler._doPrinterGateCheck(P)
  windowsSays({ port: '' })
  for (const seconds of [0, 119, 1]) {
    vi.advanceTimersByTime(seconds * 1000)
    await handler._doPrinterGateCheck(P)
  }
  expect(tried).toEqual(Array(3).fill('192.168.1.20 9100'))
})

test.each([
  [ADDRESS, '192.168.1.20 9100'],
  ['ip_192.168.1.20:515', '192.168.1.20 515'],
  ['192.168.1.20', '192.168.1.20 9100'],
  ['\\\\PC-01\\Laser', 'PC-01 445'],
  ['\\\\前台电脑\\Laser', '前台电脑 445'],
  ['http://printer:631/ipp', 'printer 631'],
  ['https://192.168.1.20/ipp', '192.168.1.20 443'],
  ['IP_printer.local', 'untested'],
  ['192.168.1.20_1', 'untested'],
  ['WSD-4f1d-8c2a', 'untested'],
  ['http://', 'untested'],
  ['USB001', 'local'],
  ['', 'local'],
])('the port %j', async (port, expected) => {
  connection = { open: false }
  if (!handler._isNetworkPrinter(port)) return expect('local').toBe(expected)
  const { success } = await handler._checkNetworkPrinterConnection(port)
  expect(tried[0] ?? 'untested').toBe(expected)
  expect(success).toBe(!tried.length)
})

test.each([
  ['normal', 'may print, normal'],
  // The order was let in before; now nobody can look.
  ['probe_failed', 'may print, query_failed'],
  ['monitored_block', 'refused, monitored_block, 【前台-Laser】：为何'],
] as [GateStatus, string][])('the gate says %s', async (status, expected) => {
  handler.printerHealthChecker = {} as PrinterHealthChecker
  handler._printerAliasMap.set(P, '前台')
  const gate = vi.spyOn(handler, '_resolvePrinterHealthGate')
  gate.mockResolvedValue({ pass: status === 'normal', status, errorMsg: '为何' })
  // All submissions of a task share one answer, but for those under the watch helper.
  for (const minutes of [0, 1, 0.99]) {
    vi.advanceTimersByTime(minutes * 60_000)
    expect(brief(await handler._printerGateCheck(P))).toBe(expected)
  }
  expect(gate).toHaveBeenCalledOnce()
  vi.mocked(printerWatch.isWatchSourceEnabled).mockReturnValue(true)
  await handler._printerGateCheck(P)
  expect(gate).toHaveBeenCalledTimes(2)
  gate.mockRejectedValue(new Error('broken'))
  expect(brief(await handler._printerGateCheck(P))).toBe('may print, unknown')
})

test('a text names the printer once, by its own alias', () => {
  handler._printerAliasMap.set('Laser', '二楼')
  const texts = [
    handler._formatErrorMessage('Laser', '【旧-Laser】: 缺纸'),
    handler._formatErrorMessage('Laser', '缺纸', '前台'),
    handler._formatErrorMessage(P, '', ''),
  ]
  expect(texts).toEqual(['【二楼-Laser】：缺纸', '【前台-Laser】：缺纸', '【Laser】：未知错误'])
})

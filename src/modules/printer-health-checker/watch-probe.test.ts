import { beforeEach, expect, test, vi } from 'vitest'
import { printerWatch } from '../../main/printer-watch'
import type { PrinterPoolReading } from '../../main/printer-watch/types'
import { silence } from '../test-tools/silence'
import { WindowsCommonUtils } from '../windows-common-utils'
import { PrinterHealthChecker } from '.'

const entry = {
  ...{ state: 'normal', errorType: '', errorDetail: '', offlineKind: '', jobs: 1 },
  ...{ statusBits: 8, attributes: 0, portName: 'USB001', serverName: '' },
  ...{ source: 'watch_pool', updatedAt: 0, stale: false },
} as const satisfies PrinterPoolReading
const readings = { statusBits: 8, jobs: 1, portName: 'USB001', serverName: '' }
const cannotTell = (reason: string) => ({
  status: 'unknown',
  details: { type: `watch_${reason}`, message: `Watch 信源状态不可用（${reason}）` },
})

const fallback = vi.spyOn(printerWatch, 'recordFallback')
const present = vi.spyOn(WindowsCommonUtils, 'getPrinterPnPStatus')
const others = [
  vi.spyOn(WindowsCommonUtils, 'getPrinterStatusFastUncached'),
  vi.spyOn(WindowsCommonUtils, 'testNetworkConnection'),
]
vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockReturnValue(true)

let checker: PrinterHealthChecker
beforeEach(() => {
  silence()
  vi.clearAllMocks()
  fallback.mockReturnValue()
  present.mockResolvedValue({ success: false, matched: false, isPhantom: false })
  checker = new PrinterHealthChecker()
  checker._applyStatusConfirmation('Laser', { status: 'normal', details: { type: 'idle' } })
})

const unrecognized = { type: 'watch_unrecognized', message: 'Watch 信源状态无法识别' }

/** The helper alone decides; why it could not is told. */
test.each<[string, Partial<PrinterPoolReading> | null, object, reason?: string]>([
  ['no entry', null, cannotTell('no_pool'), 'no_pool'],
  ['a stale one', { stale: true, state: 'unknown' }, cannotTell('stale'), 'stale'],
  ['an unread one', { state: 'unknown' }, cannotTell('unknown'), 'unknown'],
  ['a normal one', {}, { status: 'normal', details: { type: 'watch_pool', ...readings } }],
  [
    'a fault of one that is called offline',
    { state: 'offline', errorType: 'hardware_error', errorDetail: 'no_paper' },
    {
      status: 'error',
      details: {
        ...readings,
        ...{ type: 'hardware_error', errorDetail: 'no_paper', message: '打印机硬件异常' },
      },
    },
  ],
  [
    'anything else',
    { state: 'offline' },
    { status: 'unknown', details: unrecognized },
    'unrecognized',
  ],
])('%s in the pool', async (_case, changes, answer, reason) => {
  const reading = changes && { ...entry, ...changes }
  vi.spyOn(printerWatch, 'getFreshPrinterState').mockResolvedValue(reading)
  expect(await checker.detectWindowsPrinterStatus('Laser')).toEqual(answer)
  expect(fallback.mock.calls).toEqual(reason ? [['Laser', reason]] : [])
  // Samples of the other source hold until the pool knows better.
  const isReadable = !['no_pool', 'stale', 'unknown'].includes(reason ?? '')
  expect(checker._statusConfirmCache.size).toBe(isReadable ? 0 : 1)
  expect(present).toHaveBeenCalledTimes(isReadable ? 1 : 0)
  for (const query of others) expect(query).not.toHaveBeenCalled()
})

test('a helper that was given up is not asked', async () => {
  const read = vi.spyOn(printerWatch, 'getFreshPrinterState')
  printerWatch.degraded = true
  expect(await checker.detectWindowsPrinterStatus('Laser')).toEqual({
    status: 'unknown',
    details: { type: 'watch_degraded', message: 'Watch 信源降级中' },
  })
  printerWatch.degraded = false
  expect([read.mock.calls, present.mock.calls]).toEqual([[], []])
})

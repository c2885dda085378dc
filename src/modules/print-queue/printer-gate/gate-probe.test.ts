import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { printerWatch } from '../../../main/printer-watch'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import type { PrinterHealthChecker } from '../../printer-health-checker'
import type { ProbeResult, ProbeStatus } from '../../printer-health-checker/types'
import { silence } from '../../test-tools/silence'
import { WindowsCommonUtils } from '../../windows-common-utils'
import type { PrePrintVerdict } from '../../windows-common-utils/types'

const P = 'Front Desk Laser'

beforeEach(() => {
  vi.useFakeTimers()
  silence()
  vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockReturnValue(false)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** "offline not_found" */
function probed(text: string): ProbeResult {
  const [status = '', type = status] = text.split(' ')
  return { status: status as ProbeStatus, details: { type, message: text } }
}

function verdictOf(text: string): PrePrintVerdict {
  const hasError = text !== 'well' && text !== 'unasked'
  const errorType = hasError ? (text as PrePrintVerdict['errorType']) : undefined
  const errorMessage = hasError ? `check: ${text}` : null
  return { success: text !== 'unasked', hasError, canContinue: !hasError, errorType, errorMessage }
}

/** Plays the first answer of a list, then the next; the last one stays. */
const inTurn =
  <T>(texts: string, read: (text: string) => T) =>
  async () => {
    const [first = '', ...rest] = texts.split(', ')
    if (rest.length) texts = rest.join(', ')
    return read(first)
  }

/** What the gate finds out, and after how many seconds. */
async function decide({ looks = 'normal', checks = 'well', flags = 'True', isNetwork = false }) {
  const handler = new AutoPrintQueueHandlerV2()
  handler.printerHealthChecker = {
    detectWindowsPrinterStatus: inTurn(looks, probed),
    isLastProbeNetwork: (name: string) => isNetwork && name === P,
  } as unknown as PrinterHealthChecker
  vi.spyOn(WindowsCommonUtils, 'checkPrinterErrors').mockImplementation(inTurn(checks, verdictOf))
  vi.spyOn(WindowsCommonUtils, 'getPrinterStatusFastUncached').mockImplementation(
    inTurn(flags, (WorkOffline) => ({
      success: true,
      method: 'cscript_fast',
      data: { WorkOffline },
    })),
  )
  const start = Date.now()
  const decision = handler._resolvePrinterHealthGateUncached(P)
  let seconds = 0
  decision.finally(() => {
    seconds = (Date.now() - start) / 1000
  })
  await vi.advanceTimersByTimeAsync(60_000)
  const { status, errorMsg } = await decision
  return [seconds, status, errorMsg].filter((part) => part !== undefined).join(' ')
}

describe('a look at a printer', () => {
  test.each([
    ['healthy', {}, '0 normal'],
    ['jammed', { looks: 'error hardware_error' }, '0 error error hardware_error'],
    ['removed', { looks: 'offline not_connected' }, '0 not_connected offline not_connected'],
    // Two looks where one cannot tell.
    ['new to the checker', { looks: 'pending_normal, normal' }, '2 normal'],
    ['undecided', { looks: 'pending_normal, offline' }, '2 pending_normal offline'],
    [
      'undecided, then nobody could look',
      { looks: 'pending_normal, unknown query_failed' },
      '2 probe_failed unknown query_failed',
    ],
    [
      'unknown once',
      { looks: 'unknown watch_stale, normal', isNetwork: true, checks: 'offline' },
      '2 normal',
    ],
    ['unknown', { looks: 'unknown unknown_status' }, '2 unknown unknown unknown_status'],
    [
      'not to be asked',
      { looks: 'unknown unknown_status, unknown parse_error' },
      '2 probe_failed unknown unknown_status',
    ],
    [
      'not in the pool',
      { looks: 'unknown watch_no_pool, offline' },
      '2 probe_failed unknown watch_no_pool',
    ],
    // Windows may call a network printer ready that is off.
    ['shared, its host away', { isNetwork: true, checks: 'offline' }, '0 offline check: offline'],
    ['shared and jammed', { isNetwork: true, checks: 'hardware_error' }, '0 normal'],
    // Offline printers get some seconds to come back.
    ['offline', { looks: 'offline' }, '4.5 offline offline'],
    [
      'offline, as the check says too',
      { looks: 'offline', checks: 'offline' },
      '4.5 offline check: offline',
    ],
    [
      'offline, and the check could not look',
      { looks: 'offline', checks: 'unasked' },
      '4.5 offline offline',
    ],
    [
      'behind a sleeping PC',
      { looks: 'offline host_unreachable' },
      '4.5 offline 宿主电脑未开机或已断网，请检查电脑状态',
    ],
    ['waking up', { looks: 'offline, normal', flags: 'True, true, False' }, '2.5 normal'],
    ['jammed when it is back', { looks: 'offline, error', flags: 'False' }, '1.5 offline offline'],
    [
      'back for itself alone',
      { looks: 'offline, normal', flags: 'False', checks: 'offline, offline, well' },
      '4.5 normal',
    ],
    [
      'off, though its flag never says so',
      { looks: 'offline', flags: 'False' },
      '6.5 offline offline',
    ],
    // The one who overlooks a printer may be the question.
    ['overlooked', { looks: 'offline not_found' }, '4.5 normal'],
    [
      'not found',
      { looks: 'offline not_found', checks: 'unasked' },
      '4.5 offline offline not_found',
    ],
    [
      'not found and empty',
      { looks: 'offline not_found', checks: 'hardware_error' },
      '4.5 offline check: hardware_error',
    ],
  ])('that is %s', async (_name, situation, expected) => {
    expect(await decide(situation)).toBe(expected)
  })

  test('is refused without the checker', async () => {
    const decision = await new AutoPrintQueueHandlerV2()._resolvePrinterHealthGateUncached(P)
    const errorMsg = '打印机健康检查模块不可用，为防止误打印已阻止本任务'
    expect(decision).toEqual({ pass: false, status: 'unknown', errorMsg })
  })
})

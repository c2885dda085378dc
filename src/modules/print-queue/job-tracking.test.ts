import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import { silence } from '../test-tools/silence'
import { windUntilDone } from '../test-tools/wind-on'
import { WindowsCommonUtils } from '../windows-common-utils'
import type { ListedJob } from './types'

let handler: AutoPrintQueueHandlerV2
beforeEach(() => {
  silence()
  vi.useFakeTimers()
  handler = new AutoPrintQueueHandlerV2()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** The queue at each look: the ids of its jobs, joined by blanks; the last look lasts. */
function followQueue(...looks: string[]) {
  let count = 0
  const listActiveJobs = () => {
    const ids = looks[Math.min(count++, looks.length - 1)] ?? ''
    if (ids === 'fails') throw new Error('denied')
    return ids ? ids.split(' ').map((id): ListedJob => ({ JobId: id })) : []
  }
  handler._printersNativeModule = { listActiveJobs }
  return () => count
}

test('job ids are read under each of their names', async () => {
  const jobs = [{ Id: 5, id: 9 }, { id: '6' }, { JobId: null, jobId: 7 }, { Id: '' }, {}]
  handler._printersNativeModule = { listActiveJobs: () => jobs }
  expect(await handler._captureJobIdsNative('Laser')).toEqual(new Set([5, 6, 7]))
})

const printed = { confirmed: true }
const unconfirmed = (reason: string) => ({ confirmed: false, reason })

// Two looks a second, and 1.17 s for one copy.
test.each<[string, string[], { copies?: number; before?: null }, object, looks: number]>([
  ['is confirmed at the fourth look without it', ['1 2', '1'], {}, printed, 5],
  ['of many copies gets more time', ['1 2', '1'], { copies: 5 }, printed, 7],
  ['that comes back gets its time anew', ['1 2', '1', '1 3', '1'], {}, printed, 7],
  ['that never appears has failed', ['1'], {}, unconfirmed('no_matching_printjob'), 61],
  ['that never leaves is left open', ['1 2'], {}, unconfirmed('timeout_after_match'), 61],
  ['that nobody can see is left open', ['fails'], {}, unconfirmed('confirm_exception: denied'), 1],
  ['is out when the queue is empty', ['1', '1', ''], { before: null }, printed, 3],
])('a job %s', async (_what, looks, { copies, before = new Set([1]) }, result, count) => {
  const check = vi.spyOn(WindowsCommonUtils, 'checkPrinterErrors').mockRejectedValue('busy')
  const looksTaken = followQueue(...looks)
  const confirmation = handler._confirmPrintJobAfterSubmit('Laser', before, copies)
  expect(await windUntilDone(confirmation)).toEqual(result)
  expect(looksTaken()).toBe(count)
  expect(check).toHaveBeenCalledTimes(Math.floor(count / 10))
})

describe('a job that meets a fault of its printer', () => {
  const failed = unconfirmed('printer_error_during_print: jam')
  const jam = { success: true, hasError: true, canContinue: false, errorMessage: 'jam' }
  let deletions: number
  /** How far the job is when Windows is told to delete it. */
  const fail = async (found: object | undefined, ...looks: string[]) => {
    vi.spyOn(WindowsCommonUtils, 'checkPrinterErrors').mockResolvedValue(jam)
    vi.spyOn(handler, '_startAbnormalPrinterMonitor').mockReturnValue()
    const silent = { success: false, error: 'no spooler', jobs: [] } as const
    vi.spyOn(WindowsCommonUtils, 'getPrintJobs').mockResolvedValue(silent as never)
    const done = { success: true, stdout: found ? JSON.stringify(found) : '', stderr: '' } as const
    const cancel = vi.spyOn(WindowsCommonUtils, 'cancelPrintJob').mockResolvedValue(done)
    followQueue(...looks)
    const end = await windUntilDone(handler._confirmPrintJobAfterSubmit('Laser', new Set([1])))
    deletions = cancel.mock.calls.length
    return end
  }
  const waits = { Id: 2, JobStatus: 0, PagesPrinted: 0 }
  const tenLooks = (look: string) => Array(11).fill(look)

  test.each<[string, object | undefined, object]>([
    ['that still waits is deleted untouched', waits, { ...failed, isUntouched: true }],
    ['that has begun meanwhile is not untouched', { ...waits, JobStatus: 16 }, failed],
    ['of which a page has come out meanwhile, neither', { ...waits, PagesPrinted: 1 }, failed],
    ['that nobody can read any more, neither', { JobStatus: 'odd' }, failed],
    ['that came out meanwhile is printed', undefined, printed],
  ])('%s', async (_what, found, end) => {
    expect(await fail(found, ...tenLooks('1 2'), '1')).toMatchObject(end)
    expect(deletions).toBe(1)
  })

  test('and cannot be seen after its deletion has failed', async () => {
    expect(await fail(waits, ...tenLooks('1 2'), 'fails')).toMatchObject(failed)
  })

  test('stays for five minutes while it is the next one, so that the driver goes on telling', async () => {
    const start = Date.now()
    expect(await fail(waits, '2')).toMatchObject({ confirmed: false })
    expect(Math.floor((Date.now() - start) / 60_000)).toBe(5)
  })
})

test.each<[string[], object, seconds: number]>([
  [['1', '1', '1 2'], { entered: true }, 0.6],
  [['1'], { entered: false, reason: 'enter_timeout' }, 10.2],
  [['1', 'fails'], { entered: false, reason: 'enter_exception: denied' }, 0.3],
])('a queue of %j gives %o', async (looks, result, seconds) => {
  followQueue(...looks)
  const start = Date.now()
  expect(await windUntilDone(handler._waitPrintJobEnterQueue('Laser', new Set([1])))).toEqual(
    result,
  )
  expect((Date.now() - start) / 1000).toBe(seconds)
})

import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { askPdfWorker } from '../../pdf-worker/second-try'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { closePrintDesk, item, openPrintDesk, type PrintDesk } from '../test-print-desk'

vi.mock('../../pdf-worker/second-try')

let desk: PrintDesk
beforeEach(() => {
  desk = openPrintDesk()
})
afterEach(() => closePrintDesk(desk))

const refused = { success: false, error: 'no', isPrinterError: true, end: 'unopened' } as const
const PRINTER_FAULT = ['printer_related', 'printer_related alert']

/** `hasError`: the printer has one just now. `canWrite`: the PDF worker can write documents anew. */
function open({ hasError = false, canWrite = true, hasJobList = true }) {
  vi.spyOn(WindowsCommonUtils, 'checkPrinterErrors').mockResolvedValue({
    ...{ success: true, hasError, canContinue: !hasError, errorMessage: null },
  })
  vi.mocked(askPdfWorker).mockImplementation(async () => {
    if (!canWrite) throw new Error('odd')
  })
  desk.handler._captureJobIdsNative = async () => (hasJobList ? new Set() : null)
}
const tries = () => desk.submitted.map((line) => line.split(' ')[0]).join(' ')

test.each([
  ['prints once it is written anew', {}, 1, 'a processed', ['success']],
  ['is not to blame when the new one is refused, too', {}, 2, 'a processed', PRINTER_FAULT],
  ['is not to blame when nobody can write it', { canWrite: false }, 1, 'a', PRINTER_FAULT],
  ['is not to blame while its printer is at fault', { hasError: true }, 1, 'a', PRINTER_FAULT],
])('a PDF that the viewer refuses %s', async (_, shop, refusals, expected, counted) => {
  open(shop)
  desk.fates.a = { refusals: [refused] }
  desk.fates.processed = { refusals: Array(refusals - 1).fill(refused) }
  await desk.print({ items: [item('a')] })
  expect(tries()).toBe(expected)
  expect(desk.counted).toEqual(counted)
})

const stuck = { success: false, error: 'slow', end: 'stuck' } as const

describe('all documents in one, which the viewer refuses,', () => {
  test.each([
    ['print one by one', {}, [refused], 'merged a b'],
    ['do not while the printer is at fault', { hasError: true }, [refused], 'merged'],
    ['do not when nobody saw what came out', { hasJobList: false }, [refused], 'merged'],
    ['do not when a part has come out before', {}, [stuck, refused], 'merged merged'],
  ])('%s', async (_, shop, refusals, expected) => {
    open(shop)
    desk.fates.merged = { refusals }
    await desk.print({ items: [item('a'), item('b')] })
    expect(tries()).toBe(expected)
    const end = expected.endsWith('b') ? 'success' : 'failed'
    expect(desk.find('t').list).toBe(end)
  })

  test('fail only that which is to blame, and not the printer', async () => {
    open({})
    for (const name of ['merged', 'b', 'processed']) desk.fates[name] = { refusals: [refused] }
    await desk.print({ items: [item('a'), item('b')] })
    const reason = 'order_related PDF文件损坏：打印程序无法打开'
    expect(desk.find('t')).toEqual({ list: 'partial', items: ['completed', `failed ${reason}`] })
    expect(desk.counted).toEqual(['success'])
  })

  test('also when it is one document, wanted twice', async () => {
    open({})
    desk.fates.merged = { refusals: [refused] }
    const order = { pickup_code_local_path: '/orders/cover.pdf', pickup_code_printed: true }
    await desk.print({ ...order, items: [item('a', { copy_num: 2 })] })
    expect(desk.submitted.at(-1)).toBe('a 2 monochrome simplex A4')
  })
})

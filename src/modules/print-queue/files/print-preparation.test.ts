import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { Flaw } from '../../../shared/pdf-composer/arrange'
import type { OrderItem, PrintTask } from '../../../shared/records/print-task'
import { PdfWorkerHost } from '../../pdf-worker/host'
import { PdfWork } from '../../pdf-worker/pdf-work'
import { type FailureCause, PdfWorkerFailure } from '../../pdf-worker/worker-failure'
import { closePrintDesk, cover, item, openPrintDesk, type PrintDesk } from '../test-print-desk'

let desk: PrintDesk
beforeEach(() => {
  desk = openPrintDesk()
})
afterEach(() => closePrintDesk(desk))

describe('what goes to the printer', () => {
  const two = [item('a'), item('b', { copy_num: 2 })]
  const colour = item('c', { color_type: 'cs' })
  const image = item('i', { print_url: '/orders/i.JPG' })
  const orders: [
    name: string,
    order: Partial<PrintTask>,
    submitted: string[],
    merged?: string[],
  ][] = [
    ['one document alone', { items: [item('a')] }, ['a']],
    ['the cover first', { ...cover, items: two }, ['merged'], ['pickup_code', 'a', 'b']],
    [
      'a cover once',
      { ...cover, pickup_code_printed: true, items: [item('a')] },
      ['merged'],
      ['a'],
    ],
    [
      'no cover that cannot be read',
      { pickup_code_local_path: '/missing.pdf', items: two },
      ['merged'],
      ['a', 'b'],
    ],
    ['no cover with photos', { ...cover, printer_type: 2, items: [item('a')] }, ['a']],
    [
      'A4 and no paper named together',
      { items: [item('a', { paper_size: 'A4' }), item('b')] },
      ['merged'],
      ['a', 'b'],
    ],
    ['papers apart', { items: [item('a', { paper_size: 'A3' }), item('b')] }, ['a', 'b']],
    ['colours apart', { ...cover, items: [item('a'), colour] }, ['pickup_code', 'a', 'c']],
    [
      'both sides apart',
      { ...cover, items: [item('a', { print_way: 'sm' })] },
      ['pickup_code', 'a'],
    ],
    ['images apart', { items: [item('a'), image] }, ['a', 'i']],
    [
      'only what is not printed yet',
      {
        items: [
          item('a', { status: 'completed' }),
          item('b', { status: 'failed', retry_count: 3 }),
          item('c', { status: 'failed', retry_count: 2 }),
        ],
      },
      ['c'],
    ],
  ]
  test.each(orders)('%s', async (_, order, submitted, merged = []) => {
    await desk.print(order)
    expect(desk.submitted.map((line) => line.split(' ')[0])).toEqual(submitted)
    expect(desk.merged).toEqual(merged)
  })

  test('each document by itself when they cannot be merged', async () => {
    desk.handler._mergePdfFiles = async (_files, output) => {
      fs.writeFileSync(output, 'half')
      return { success: false, error: 'unreadable' }
    }
    await desk.print({ ...cover, items: two })
    expect(desk.submitted).toEqual([
      'pickup_code 1 monochrome simplex',
      'a 1 monochrome simplex A4',
      'b 2 monochrome simplex A4',
    ])
  })
})

describe('ordered pages', () => {
  const fails = (failedOver: FailureCause) => new PdfWorkerFailure('', failedOver)
  const ended = fails('ended')
  const unavailable = fails('unavailable')
  const rows: [
    name: string,
    order: Partial<OrderItem>,
    answers: (number | Error | null)[],
    submitted: string | null,
    flaw?: Flaw,
  ][] = [
    ['are picked, copies are left to the printer', { page_range: '1-2' }, [2], 'processed 3'],
    ['carry their copies when several share a sheet', { shrink: '2-1' }, [4], 'processed 1'],
    [
      'are copied whole from a path that is too long for the printing program',
      { print_url: `/orders/${'a'.repeat(260)}.pdf` },
      [9],
      'processed 3',
    ],
    ['need not be counted', { page_range: '1' }, [null], 'processed 3'],
    ['that do not exist fail the item', { page_range: '9' }, [0], null],
    ['of a document that cannot be read, too', { page_range: '1' }, [fails('refused')], null],
    ['are picked by a second worker', { page_range: '1' }, [ended, 1], 'processed 3'],
    ['fail the item when that ends, too', { page_range: '1' }, [ended, ended], null],
    ['are picked here without a worker', { page_range: '1' }, [unavailable, 1], 'processed 3'],
    ['are left whole when that fails', { page_range: '1' }, [unavailable, unavailable], 'a 3'],
    ['are left whole without room for them', { page_range: '1' }, [fails('unwritten')], 'a 3'],
    ['are drawn smaller for their paper', {}, [1], 'processed 3', 'incomplete'],
    ['are not cut off without room for that', {}, [fails('unwritten')], null, 'incomplete'],
    ['are rid of a mark of the viewer', {}, [1], 'processed 3', 'marked'],
    ['keep it without room for others', {}, [fails('unwritten')], 'a 3', 'marked'],
    ['keep it when they cannot be read', {}, [fails('refused')], 'a 3', 'marked'],
    ['keep it when they take for ever', {}, [ended, ended], 'a 3', 'marked'],
    ['are no others for its sake', { page_range: '1' }, [fails('refused')], null, 'marked'],
  ]
  test.each(rows)('%s', async (_, order, answers, submitted, flaw) => {
    vi.spyOn(PdfWorkerHost.prototype, 'validatePdf').mockResolvedValue({ ok: true, pageCount: 1 })
    const validateOne = desk.handler._validateOnePrintFile
    desk.handler._validateOnePrintFile = async (...item) => {
      const result = await validateOne.apply(desk.handler, item)
      if ('valid' in result) result.valid.flaw = flaw
      return result
    }
    const process = vi
      .spyOn(PdfWork.prototype, 'processPdf')
      .mockImplementation(async (_file, output) => {
        fs.writeFileSync(output, '')
        const answer = answers.shift() ?? null
        if (answer instanceof Error) throw answer
        return answer
      })
    const { task } = await desk.print({ items: [item('a', { ...order, copy_num: 3 })] })
    expect(desk.submitted).toEqual(submitted ? [`${submitted} monochrome simplex A4`] : [])
    expect(task.items?.map(({ error_type }) => error_type ?? null)).toEqual([
      submitted ? null : 'order_related',
    ])
    expect(answers).toEqual([])
    expect(process.mock.lastCall?.slice(2)).toEqual([
      order.page_range ?? '',
      order.shrink ?? '0',
      'A4',
      3,
    ])
  })

  test('of one id keep to files of their own, in the folder for them', async () => {
    const outputs: string[] = []
    vi.spyOn(PdfWorkerHost.prototype, 'processPdf').mockImplementation(async (_file, output) => {
      outputs.push(output)
      return 1
    })
    const same = item('../../x', { page_range: 3 as unknown as string })
    await desk.print({ items: [same, { ...same }] })
    expect(new Set(outputs).size).toBe(2)
    const folder = path.join(os.tmpdir(), 'processed-pdfs')
    expect(outputs.map((file) => path.dirname(file))).toEqual([folder, folder])
  })
})

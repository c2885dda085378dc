import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  closePrintDesk,
  cover,
  item,
  openPrintDesk,
  PRINTER,
  type PrintDesk,
} from './test-print-desk'

let desk: PrintDesk
beforeEach(() => {
  desk = openPrintDesk()
})
afterEach(() => closePrintDesk(desk))

describe('a task that does not print', () => {
  const done = item('a', { status: 'completed' })
  test.each([
    ['without items', { items: [] }, 'failed', { message: '无订单项', success: true }],
    ['with nothing left', { items: [done] }, 'success', { message: '无待处理订单项' }],
    ['with only its cover left', { ...cover, items: [done] }, 'success', { success: true }],
    [
      'whose files are gone',
      { items: [item('a', { print_url: 'missing' })] },
      'failed',
      { success: false, errorType: 'order_related', message: '所有订单项文件都有错误' },
    ],
  ])('%s is archived', async (_, order, list, outcome) => {
    const { result } = await desk.print(order)
    expect(desk.find('t').list).toBe(list)
    expect(result).toMatchObject({ ...outcome, taskRemoved: true })
    expect(desk.submitted).toEqual([])
  })

  test('stays as it is while its printer cannot be asked', async () => {
    desk.handler._resolvePrinterHealthGate = async () => ({
      pass: false,
      status: 'probe_failed',
      errorMsg: 'no script host',
    })
    const { result } = await desk.print({ items: [item('a')] })
    expect(result).toMatchObject({
      needsRetry: true,
      errorType: 'probe_failed',
      error: 'no script host',
    })
    expect(desk.find('t')).toEqual({ list: 'queue', items: ['received'] })
  })

  test.each([
    ['while its printer is asked', '_resolvePrinterHealthGate', { pass: true, status: 'normal' }],
    ['while its printer refuses', '_resolvePrinterHealthGate', { pass: false, status: 'offline' }],
    ['while its documents are merged', '_mergePdfFiles', { success: true, mergedPath: 'merged' }],
  ])('is forgotten when it was cancelled %s', async (_, operation, answer) => {
    const { handler } = desk
    Object.assign(handler, {
      [operation]: async () => {
        await handler.queueManager?.changeQueue((queue) => queue.splice(0))
        return answer
      },
    })
    const { result } = await desk.print({ items: [item('a'), item('b')] })
    expect(result.taskRemoved).toBe(true)
    expect(desk.find('t').list).toBe('nowhere')
    expect([...desk.submitted, ...desk.reports]).toEqual([])
  })

  test("fails when its printer's check breaks", async () => {
    desk.handler._resolvePrinterHealthGate = async () => {
      throw new Error('odd')
    }
    const { result } = await desk.print({ items: [item('a')] })
    expect(result).toMatchObject({ errorType: 'printer_related', taskRemoved: true })
    const items = [`failed printer_related 【${PRINTER}】：打印机检查异常: odd`]
    expect(desk.find('t')).toEqual({ list: 'failed', items })
  })

  test('does not stop its printer for ever', async () => {
    const { handler } = desk
    const check = handler._validateOnePrintFile
    handler._validateOnePrintFile = async (file, index) => {
      if (file.order_item_id === 'odd') throw new Error('odd')
      return check.call(handler, file, index)
    }
    const order = { target_printer: PRINTER, order_id: 1 }
    void handler.queueManager?.addTasks([
      { ...order, id: 'stumbles', items: [item('odd')] },
      { ...order, id: 'waits', items: [item('a')] },
    ])
    handler.start()
    await vi.advanceTimersByTimeAsync(100_000)
    expect(desk.find('stumbles')).toEqual({
      list: 'failed',
      items: ['failed order_related 打印失败'],
    })
    expect(desk.find('waits')).toEqual({ list: 'success', items: ['completed'] })
  })
})

test.each([
  ['at its files', '_validateOnePrintFile', [item('a')]],
  ['at the settings of a document', '_resolvePrintParams', [item('a')]],
  ['at those of a merged one', '_resolvePrintParams', [item('a'), item('b')]],
] as const)(
  'an order over which this program stumbles %s does not count against its printer',
  async (_, operation, items) => {
    desk.handler[operation] = () => {
      throw new TypeError('paper.trim is not a function')
    }
    void desk.handler.queueManager?.addTask({
      ...{ id: 't', order_id: 1, target_printer: PRINTER },
      items: structuredClone([...items]),
    })
    desk.handler.start()
    await vi.advanceTimersByTimeAsync(100_000)
    expect(desk.find('t').list).toBe('failed')
    expect(desk.counted.filter((line) => !line.startsWith('order_related'))).toEqual([])
  },
)

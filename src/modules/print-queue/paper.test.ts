import fs from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type FileKind, makeFile } from '../../../sim/cloud/order-files/kinds'
import { readSheets } from '../../../sim/cloud/order-files/read-sheets'
import { thisPc } from '../../../sim/pc'
import { installPrinter, paperOf } from '../../../sim/printers'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault } from '../../../sim/windows/state'
import type { OrderItem, PrintTask } from '../../shared/records/print-task'
import { getPdfWorkerHost, PdfWorkerHost } from '../pdf-worker/host'
import { AutoPrintQueueHandlerV2 } from '../print-queue-handler'
import { silence } from '../test-tools/silence'

vi.mock('../pdf-worker/worker-program', async () => {
  const { buildWorkerProgram } = await import('../pdf-worker/test-worker-program')
  return { WORKER_PROGRAM: buildWorkerProgram() }
})
// These printers are faster than any in a shop.
vi.mock('./jobs/printing-time', async (load) => ({ ...(await load<object>()), waitForRest() {} }))

const pc = thisPc()
Object.assign(process, { resourcesPath: path.join(pc.program, 'resources') })
let handler: AutoPrintQueueHandlerV2
beforeAll(() => {
  silence()
  answerInProcess()
  handler = new AutoPrintQueueHandlerV2()
  Object.assign(handler, {
    _resolvePrinterHealthGate: async () => ({ pass: true, status: 'normal' }),
    updateOrderItemStatusViaApi: async () => null,
    // The paper tells.
    _confirmPrintJobAfterSubmit: async () => ({ confirmed: true }),
  } satisfies Partial<AutoPrintQueueHandlerV2>)
})
afterAll(() => getPdfWorkerHost().dispose())

let files = 0
async function download(kind: FileKind, pages: number) {
  const file = ++files
  const place = path.join(pc.temp, `${file}.${kind === 'photo' ? 'jpg' : 'pdf'}`)
  fs.writeFileSync(place, await makeFile(kind, { order: '7', file, pages }))
  return place
}

/** The jobs of an order on a printer of its own: their settings, and the pages on each sheet. */
async function printed(id: string, jobs: number, order: Partial<PrintTask>) {
  installPrinter(pc, { name: id, driver: id, port: 'USB009', pageMs: 150 })
  const task = { id, order_id: 7, ...order }
  await handler.queueManager?.addTask(task)
  const queueData = { queue: [task], lastUpdated: '' }
  const { confirmPromise } = await handler.executePrintTaskWithQueue(0, task, queueData, id)
  await confirmPromise
  const seen = (await paperOf(pc, id, jobs)).map(async (job) => {
    // Nobody may find a page cut off.
    expect(job.lost).toBeUndefined()
    const sheets = await readSheets(fs.readFileSync(job.file))
    const pages = sheets.map((sheet) => sheet.pages.map(({ file, page }) => `${file}.${page}`))
    const settings = [job.paper, job.colour, job.sides, job.copies]
    return [...settings, ...pages.map((each) => each.join('+'))].join(' ')
  })
  return { status: task.status, paper: await Promise.all(seen) }
}

test('what comes out of the printer is what was ordered', async () => {
  const pickup_code_local_path = await download('document', 1)
  const items: OrderItem[] = [
    { print_url: await download('document', 5), page_range: '2-3', copy_num: 2 },
    { print_url: await download('document', 4), shrink: '4-1' },
    { print_url: await download('photo', 1) },
    { print_url: await download('half', 9) },
  ]
  expect(await printed('merged', 1, { pickup_code_local_path, items })).toEqual({
    status: 'partial_completed',
    paper: ['A4 monochrome simplex 1 1.1 2.2 2.3 2.2 2.3 3.1+3.2+3.3+3.4 4.1'],
  })
  const apart: OrderItem[] = [
    { print_url: await download('document', 3), print_way: 'sm', copy_num: 2 },
    { print_url: await download('document', 1), color_type: 'cs' },
  ]
  expect(await printed('apart', 3, { pickup_code_local_path, items: apart })).toEqual({
    status: 'completed',
    paper: [
      'A4 monochrome simplex 1 1.1',
      'A4 monochrome duplex 2 6.1 6.2 6.3',
      'A4 color simplex 1 7.1',
    ],
  })
})

test.each(['A5', 'B5'])('on %s no page is cut off, nor the cover', async (paper_size) => {
  const pickup_code_local_path = await download('document', 1)
  const print_url = await download('odd-sizes', 2)
  const paper = [`${paper_size} monochrome simplex 1 ${files - 1}.1 ${files}.1 ${files}.2`]
  const order = () => ({ pickup_code_local_path, items: [{ print_url, paper_size }] })
  expect(await printed(`on ${paper_size}`, 1, order())).toEqual({ status: 'completed', paper })

  vi.spyOn(PdfWorkerHost.prototype, '_ensureStarted').mockReturnValue(false)
  onTestFinished(() => void vi.restoreAllMocks())
  expect(await printed(`${paper_size} without a worker`, 1, order())).toMatchObject({ paper })
})

test('nor is a large cover that prints alone', async () => {
  const pickup_code_local_path = await download('odd-sizes', 1)
  const items = [{ print_url: await download('document', 1), print_way: 'sm' }]
  const paper = [`A4 monochrome simplex 1 ${files - 1}.1`, `A4 monochrome duplex 1 ${files}.1`]
  expect(await printed('large cover', 2, { pickup_code_local_path, items })).toMatchObject({
    paper,
  })
})

test('a PDF that the viewer refuses comes out all the same', async () => {
  const refuse = (args: string) =>
    addCommandFault(pc.windows, { command: 'pdf-viewer', args, exitCode: 1 })
  const pickup_code_local_path = await download('document', 1)
  const print_url = await download('document', 2)
  for (const file of [pickup_code_local_path, print_url]) refuse(file)
  const items = [{ print_url, print_way: 'sm' }]
  expect(await printed('refused', 2, { pickup_code_local_path, items })).toEqual({
    status: 'completed',
    paper: [
      `A4 monochrome simplex 1 ${files - 1}.1`,
      `A4 monochrome duplex 1 ${files}.1 ${files}.2`,
    ],
  })
  refuse('merged_')
  const together = { pickup_code_local_path, items: [{ print_url }] }
  expect(await printed('refused together', 2, together)).toEqual({
    status: 'completed',
    paper: [
      `A4 monochrome simplex 1 ${files - 1}.1`,
      `A4 monochrome simplex 1 ${files}.1 ${files}.2`,
    ],
  })
  refuse('merged_')
  const rest = { pickup_code_local_path, pickup_code_printed: true, items: [{ print_url }] }
  expect(await printed('refused alone', 1, rest)).toEqual({
    status: 'completed',
    paper: [`A4 monochrome simplex 1 ${files}.1 ${files}.2`],
  })
})

import { openScreen } from '../tests/screens/studio'

const EVENTS = 41
const WAITING = 300
const FINISHED = { success: 1000, partial: 500, failed: 500 }

/** How long an event of the queue keeps the page busy that shows the print board. */
export async function benchBoard(): Promise<string[]> {
  const { page, close } = await openScreen({ at: '/print' })
  await page.locator('#jobs').waitFor()
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  // The thread's own time: what else runs on this machine does not count.
  const busy = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'ThreadTime')?.value ?? 0) * 1000
  }

  const times: number[] = []
  for (let event = 0; event < EVENTS; event += 1) {
    const before = await busy()
    await page.evaluate(tellOfPrintedOrder, { event, waiting: WAITING, finished: FINISHED })
    times.push((await busy()) - before)
  }
  const shown = await page.locator('#jobs [data-job]').count()
  await close()
  if (!shown) throw new Error('the board shows no jobs')
  // The first one fills the board.
  const [middle = 0] = times
    .slice(1)
    .sort((a, b) => a - b)
    .slice((EVENTS - 1) >> 1)
  return [
    `print board, ${WAITING} jobs waiting and 2,000 finished: an event of the queue keeps the page busy ` +
      `for ${middle.toFixed(0)} ms in the median of ${EVENTS - 1}`,
  ]
}

/** Runs in the page. The oldest waiting order is printed, and a new one has come. */
async function tellOfPrintedOrder(sizes: {
  event: number
  waiting: number
  finished: Record<'success' | 'partial' | 'failed', number>
}) {
  const add_time = new Date().toISOString()
  const tasks = (kind: string, count: number, first = 0) =>
    Array.from({ length: count }, (_, index) => ({
      id: `${kind}${first + index}`,
      order_sn: `${kind}${first + index}`,
      target_printer_alias: `Printer ${(first + index) % 5}`,
      target_printer: `Installed ${(first + index) % 5}`,
      archivedAt: add_time,
      add_time,
      items: [{ product_name: 'thesis.pdf', page_total: 80, copy_num: 1 }],
    }))
  const { success, partial, failed } = sizes.finished
  window.fakeMain.tell('auto-print-queue-updated', {
    queue: tasks('w', sizes.waiting, sizes.event),
    records: {
      success: tasks('s', success, -sizes.event),
      partial: tasks('p', partial),
      failed: tasks('f', failed),
    },
  })
  await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)))
}

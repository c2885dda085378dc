import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { PATIENCE_MS } from '../sim/patience'
import type { ShopPc } from '../sim/pc'
import { changePrinter, paperOf } from '../sim/printers'
import { startShop } from '../sim/shop'

const PRINTER = 'Front Desk Laser'
const ORDERS = 9
/** The printer's loop has ended by then. */
const BETWEEN_MS = 2000

/**
 * From the frame of an order to its job in the spooler, in the whole program. Each order is a reprint: its
 * files are there, and the printer has just printed. The viewer's own look into the document counts, too.
 */
export async function benchOrderRoad(): Promise<string[]> {
  const { cloud, pc, stop } = await startShop({ env: { SIM_COMMANDS: 'all in-process' } })
  try {
    changePrinter(pc, PRINTER, { pageMs: 1 })
    await until('the terminal links up', () => cloud.linked.length > 0)
    const [device = ''] = cloud.linked
    const orders = Array.from({ length: ORDERS }, () =>
      cloud.pushOrder(device, { printer: PRINTER, pages: 10 }),
    )
    await paperOf(pc, PRINTER, ORDERS)
    await until('the queue is empty', () => !queueOf(pc).length)
    for (const { order_id } of orders) {
      cloud.changeOrder(order_id, 'reprint')
      await pause(BETWEEN_MS)
    }
    const reprints = (await paperOf(pc, PRINTER, 2 * ORDERS)).slice(ORDERS)
    const pushes = cloud.frames.filter(({ frame }) => frame.type === 'reprint_order')
    const times = reprints
      .map(
        ({ submittedAt }, index) => Date.parse(submittedAt) - Date.parse(pushes[index]?.at ?? ''),
      )
      .sort((a, b) => a - b)
    return [
      `an order of ten pages with a cover: in the spooler ${times[ORDERS >> 1]} ms after its frame, ` +
        `at most ${times.at(-1)} ms; 250 ms are allowed`,
    ]
  } finally {
    await stop()
  }
}

function queueOf({ profile }: ShopPc): unknown[] {
  const file = path.join(profile, 'AppData/Roaming/olvane-tavrik/print-queue.json')
  return JSON.parse(fs.readFileSync(file, 'utf8')).queue
}

async function until(what: string, isSo: () => boolean) {
  const end = performance.now() + PATIENCE_MS
  while (!isSo()) {
    if (performance.now() > end) throw new Error(`waited in vain until ${what}`)
    await pause(100)
  }
}

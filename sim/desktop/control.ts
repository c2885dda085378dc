import { createInterface } from 'node:readline'
import { note } from './log'
import { powerMonitor } from './power'

/** What whoever started the program can do to it, one line of JSON each on its standard input. */
type Order =
  | { do: 'power'; event: 'suspend' | 'resume' | 'shutdown' }
  | { do: 'advance'; milliseconds: number }

interface Clock {
  tickAsync(milliseconds: number): Promise<number>
}

/** Follows the starter's orders, and ends when the starter is gone. */
export function followStarter() {
  const lines = createInterface({ input: process.stdin })
  lines.on('line', (line) => void obey(JSON.parse(line)))
  lines.on('close', () => process.exit(1))
  // The input alone does not keep the program running.
  ;(process.stdin as unknown as { unref(): void }).unref()
}

async function obey(order: Order) {
  if (order.do === 'power') powerMonitor.emit(order.event)
  if (order.do === 'advance') {
    const { clock } = globalThis as { clock?: Clock }
    if (!clock) throw new Error('the program was started without a clock that can be wound on')
    await clock.tickAsync(order.milliseconds)
  }
  note('order-done', order)
}

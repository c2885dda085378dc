import { Socket } from 'node:net'
import { createInterface } from 'node:readline'
import type * as Electron from 'electron'
import { app } from './app'
import { note } from './log'
import { powerMonitor } from './power'
import { shutDown } from './shutdown'

/** What whoever started the program can do to it, one line of JSON each. */
export type Order =
  | { do: 'suspend' | 'resume' | 'shutdown' }
  | { do: 'advance'; milliseconds: number }
  | { do: 'child-process-gone'; details: Electron.Details }

interface Clock {
  tickAsync(milliseconds: number): Promise<number>
}

/** Its number among the open files, when a starter holds the other end. */
export const starterPipe = Number(process.env.SIM_STARTER) || undefined

/** Follows the starter's orders, and ends when the starter is gone. */
export function followStarter(fd: number) {
  const pipe = new Socket({ fd, readable: true, writable: false })
  const lines = createInterface({ input: pipe })
  lines.on('line', (line) => void obey(JSON.parse(line)))
  lines.on('close', () => process.exit(1))
  // The pipe alone does not keep the program running.
  pipe.unref()
}

async function obey(order: Order) {
  // There is no such power event on Windows: its windows are told.
  if (order.do === 'shutdown') return shutDown()
  if (order.do === 'suspend' || order.do === 'resume') powerMonitor.emit(order.do)
  if (order.do === 'child-process-gone') app.emit(order.do, {}, order.details)
  if (order.do === 'advance') {
    const { clock } = globalThis as { clock?: Clock }
    if (!clock) throw new Error('the program was started without a clock that can be wound on')
    await clock.tickAsync(order.milliseconds)
  }
  note('order-done', order)
}

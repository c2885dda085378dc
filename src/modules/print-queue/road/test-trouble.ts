import type { PrintTask } from '../../../shared/records/print-task'
import { keyOf, type Ledger, type Part } from './test-ledger'
import type { TestPrinter } from './test-printer'
import type { TestShop } from './test-shop'

/** From one document to the next: what the viewer, the looks at printer and file and the pauses take. */
const LONGEST_PAUSE_MS = 10_000

const orderOf = (part: string) => part.split('#')[0] as string

/** Of these orders something lies in the tray or is coming out. */
export function ordersBegunOn(printer: TestPrinter, { orders }: Ledger) {
  const begun = new Set(printer.begun.map(orderOf))
  for (const { key, parts } of orders.values()) {
    if ([...parts.values()].some(({ papers }) => papers > 0)) begun.add(key)
  }
  return begun
}

/** Failed orders that only a click would print, though nothing of them had begun. */
export function findLeft(
  failed: PrintTask[],
  { ledger: { orders }, printers }: TestShop,
  begun: ReadonlySet<string>,
) {
  const brokenOff = new Set(printers.flatMap((printer) => printer.brokenOff.map(orderOf)))
  return failed.flatMap((record) => {
    const order = orders.get(keyOf(record))
    const isExcused = begun.has(keyOf(record)) || brokenOff.has(keyOf(record)) || order?.damaged
    const isThrownAway = [...(order?.parts.values() ?? [])].some((part) => part.isThrownAway)
    if (!order || isExcused || isThrownAway) return []
    return [`${order.story.join('\n')}\n${order.key} was not brought back`]
  })
}

/** What should lie in the tray by now, and does not. */
export function findUnprinted({ orders }: Ledger, begun: ReadonlySet<string>) {
  return [...orders.values()].flatMap(({ key, parts, damaged, isCancelled, story }) => {
    if (begun.has(key) || isCancelled) return []
    const isMissing = ([name, { papers, isThrownAway }]: [string, Part]) =>
      !papers && !isThrownAway && name !== damaged && !name.endsWith('#cover')
    return [...parts].some(isMissing) ? [`${story.join('\n')}\n${key} was left behind`] : []
  })
}

/** Pauses of a printer between two documents, though the next order waited for it. */
export function findDelays({ handOvers, printers }: TestShop) {
  return printers.flatMap(({ name }) => {
    const own = handOvers.filter(({ printer }) => printer === name)
    return own.flatMap(({ order, at }, index) => {
      const pause = at - (own[index - 1]?.at ?? at)
      return pause > LONGEST_PAUSE_MS ? [`${order} waited ${Math.round(pause / 1000)} s`] : []
    })
  })
}

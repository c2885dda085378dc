import { vi } from 'vitest'
import { delay } from '../../../shared/time-limit'
import type { MemoryDisk } from '../../test-tools/memory-disk'
import { pick } from '../../test-tools/random-numbers'
import type { TestPrinter } from './test-printer'
import type { TestShop } from './test-shop'

const MINUTE = 60_000

/** Somebody sets the PC's clock, or Windows does; nothing takes longer or shorter by it. */
export function strikeClock({ random, ledger }: TestShop) {
  const minutes = pick(random, [-60, -5, 60])
  vi.setSystemTime(Date.now() + minutes * MINUTE)
  ledger.tellAll(`the clock was set by ${minutes} minutes`)
}

/** Windows' print service ends, and starts again a little later. */
export async function strikeSpooler(shop: TestShop, shortest = 2000) {
  const { random, ledger, printers } = shop
  ledger.tellAll('the print service ends')
  shop.isSpoolerThere = false
  for (const printer of printers) ledger.handBack(printer.loseHalfJobs())
  await delay(shortest + random() * 20_000)
  shop.isSpoolerThere = true
  ledger.tellAll('the print service is back')
}

/** The shopkeeper deletes one job in Windows' own window, or all of them. Some pause the printer for that. */
export function clearJobs({ random, ledger }: TestShop, printer: TestPrinter) {
  const ids = printer.jobs.map(({ Id }) => Number(Id))
  const chosen = random() < 0.5 ? ids : ids.slice(-1)
  if (random() < 0.5) printer.pause(5000)
  for (const id of chosen) {
    const isSeen = printer.isPaused && printer.isWaiting(id) && printer.habit !== 'answers late'
    ledger.throwAway(printer.cancel(id), isSeen)
  }
}

export async function strikeDisk({ random, ledger }: TestShop, disk: MemoryDisk) {
  ledger.tellAll('the disk is full')
  disk.isFull = true
  await delay(random() * 2 * MINUTE)
  disk.isFull = false
  ledger.tellAll('the disk has room')
}

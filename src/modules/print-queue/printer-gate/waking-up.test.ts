import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { PrinterState } from '../../../../sim/printers/fresh'
import { BusyShop, beginShift, endShift, setUpPrinting } from '../test-busy-shop'

beforeAll(setUpPrinting)
beforeEach(beginShift)
afterEach(endShift)

const USB = { name: 'Laser' }
const NETWORK = { name: 'Copier', port: 'IP_192.168.7.7' }
const SHARED = { name: '\\\\COUNTER-PC\\Laser' }

function open(source: 'go' | 'legacy', printer: { name: string }) {
  const shop = new BusyShop(source, [printer])
  const send = vi.spyOn(shop.handler, '_safeSend')
  const calls = () =>
    send.mock.calls.filter(([channel]) => channel === 'printer-error-detected').length
  return { shop, calls }
}

test.each(
  (['go', 'legacy'] as const).flatMap((source) => [
    { source, printer: USB, state: 'removed' as PrinterState },
    { source, printer: NETWORK, state: 'switched off' as PrinterState },
    { source, printer: SHARED, state: 'host away' as PrinterState },
  ]),
)(
  'nobody is called for a printer that refuses an order while it wakes up, by $source: $printer.name',
  async ({ source, printer, state }) => {
    const { shop, calls } = open(source, printer)
    const takeWhileAway = async () => {
      await shop.pass(60)
      shop.set(state)
      await shop.pass(1)
      await shop.take(1, true)
    }
    await takeWhileAway()
    await shop.pass(3)
    shop.set('ready')
    await shop.pass(60)
    expect([calls(), shop.store.getRecords().success.length]).toEqual([0, 1])

    // One that stays away is told, though nobody was called the last time.
    await takeWhileAway()
    await shop.pass(12)
    expect(calls()).toBe(1)
  },
)

test('somebody is called for a printer that has woken up and is gone again at once', async () => {
  const { shop, calls } = open('go', NETWORK)
  await shop.pass(60)
  shop.set('switched off')
  await shop.pass(0.5)
  await shop.take(1, true)
  await shop.pass(0.5)
  // That order is withdrawn: only the next one tells.
  shop.store.syncRecordsData({})
  shop.set('ready')
  await shop.pass(2)
  shop.set('switched off')
  await shop.pass(0.5)
  await shop.take(1, true)
  await shop.pass(12)
  expect([calls(), shop.store.getRecords().failed.length]).toEqual([1, 1])
})

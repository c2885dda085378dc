/*
 * Prints on simulated printers that run into trouble, and checks what the order board shows and
 * what the terminal says aloud. One shop with a steered clock serves the whole run, so speech,
 * trays and printer settings carry over from test to test. Orders go in through push, lineOf reads
 * them back from the board, and becomes moves the clock on between looks. The tests therefore
 * depend on their order and must leave their printers ready.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { changePrinter, paperOf, printerNow } from '../sim/printers'
import type { PrinterState } from '../sim/printers/fresh'
import { startShop } from '../sim/shop'
import { picture } from './pictures'
import { timesFound } from './state'

const LASER = 'Front Desk Laser'
const NETWORK = '彩色激光 (二楼)'
const SHARED = '\\\\COUNTER-PC\\Front Desk Laser'
const PHOTO = 'Photo Corner'
/** What the shop calls them. */
const ALIASES = { [LASER]: '前台', [NETWORK]: '二楼', [SHARED]: '柜台' }

let shop: Awaited<ReturnType<typeof startShop>>
let page: Page
beforeAll(async () => {
  shop = await startShop({ clock: true })
  await shop.cloud.awaitFrame('register_electron_client')
  page = await shop.terminal.page('澜舟印坊')
  // The photo printer stays healthy throughout and prints fast, so an order on it shows whether
  // trouble elsewhere holds up the rest.
  changePrinter(shop.pc, PHOTO, { pageMs: 10 })
})
afterAll(() => shop.stop())

/** How much lies in each tray by now. */
const due = new Map<string, number>()

function push(printer: string, pages = 1) {
  // Counts orders, not pages: a push of 60 pages adds 1, and allCameOut expects one entry of paper
  // for each order.
  due.set(printer, (due.get(printer) ?? 0) + 1)
  return shop.cloud.pushOrder(shop.cloud.linked[0] ?? '', { printer, pages }).order_sn
}

/** The line of an order on the board, behind the name of its list. */
async function lineOf(order: string) {
  // An order moves between the lists, so each tab is opened in turn and the first hit wins. The
  // page is left on that tab, which is also what a later picture shows.
  for (const tab of ['received', 'failed', 'success']) {
    await page.locator(`#tab-${tab}`).click()
    const line = page.locator('#jobs [data-job]').filter({ hasText: order })
    const [text] = await line.allInnerTexts()
    if (text) return `${tab} ${text.replace(/\s+/g, ' ')}`
  }
  // In no list yet: the empty text matches none of the patterns, so a poll goes on looking.
  return ''
}

/** Time passes until it is so. */
async function becomes<Value>(look: () => Value | Promise<Value>) {
  // Each look costs half a second of the terminal's clock. Without this step a poll would wait on
  // a clock that nobody moves.
  await shop.terminal.advance(500)
  return look()
}
const says = (order: string, text: RegExp) =>
  expect.poll(() => becomes(() => lineOf(order))).toMatch(text)

const spoken = () =>
  shop.terminal.events.flatMap(({ kind, text }) => (kind === 'speech' ? [String(text)] : []))

/** Its last page lies in the tray, and nothing has come out twice. */
async function allCameOut(printer: string, orders: string[]) {
  for (const order of orders) await says(order, /^success/)
  expect(await paperOf(shop.pc, printer)).toHaveLength(due.get(printer) ?? 0)
}

/** Its first pages lie in the tray. */
async function startLongOrder(printer: string) {
  // With 1000 ms a page, 60 pages leave about a minute in which the test can change the printer's
  // state before the order is done.
  const order = push(printer, 60)
  const pagesOut = () => printerNow(shop.pc, printer).jobs[0]?.PagesPrinted
  await expect.poll(() => becomes(pagesOut)).toBeGreaterThan(2)
  return order
}

test('little toner is no news while pages come out', async () => {
  const { pc, terminal } = shop
  changePrinter(pc, LASER, { pageMs: 1000, delays: { fault: 0 } })
  const order = await startLongOrder(LASER)
  changePrinter(pc, LASER, { state: 'low toner' })
  // The fault must have been found before time passes, or the silence checked below would prove
  // nothing.
  await expect.poll(() => timesFound(pc, LASER, 'at fault')).toBe(1)
  await terminal.advance(15_000)
  expect(await lineOf(order)).toMatch(/^received .*打印中/)
  changePrinter(pc, LASER, { pageMs: 10 })
  await allCameOut(LASER, [order])
  // Holds only while nothing has been spoken in this shop, so this test has to come before those
  // that cause an alert.
  expect(spoken()).toEqual([])
  changePrinter(pc, LASER, { state: 'ready' })
  await expect.poll(() => becomes(() => timesFound(pc, LASER, 'well'))).toBe(1)
})

interface Trouble {
  when: 'nothing is to be printed' | 'an order prints' | 'an order prints and others wait'
  printer: keyof typeof ALIASES
  state: PrinterState
  cause: string
}

test.each<Trouble>([
  { when: 'nothing is to be printed', printer: LASER, state: 'out of paper', cause: '缺纸' },
  { when: 'an order prints', printer: NETWORK, state: 'jam', cause: '卡纸' },
  { when: 'an order prints and others wait', printer: SHARED, state: 'door open', cause: '盖' },
])('the shop learns at once what is wrong when $when: $state', async (trouble) => {
  const { when, printer, state, cause } = trouble
  const { pc, terminal } = shop
  // Speech adds up over the tests, so what is new is whatever lies behind this length.
  const before = spoken()
  const isBusy = when !== 'nothing is to be printed'
  changePrinter(pc, printer, { pageMs: isBusy ? 1000 : 10, delays: { fault: 0 } })
  const held = isBusy ? [await startLongOrder(printer)] : []
  const meanwhile = when === 'an order prints and others wait' ? [push(printer), push(printer)] : []
  // From its first order on the terminal watches a printer.
  if (!isBusy) await allCameOut(printer, [push(printer)])
  // The count grows with each finding. Only a rise above this value shows that the new state was
  // noticed.
  const times = timesFound(pc, printer, 'at fault')
  changePrinter(pc, printer, { state })
  if (!isBusy) {
    // Nobody needs to hear of it: printers are off at night.
    await expect.poll(() => timesFound(pc, printer, 'at fault')).toBeGreaterThan(times)
    await terminal.advance(60_000)
    expect(spoken()).toEqual(before)
  }

  const healthy = push(PHOTO)
  for (const order of held) await says(order, new RegExp(`^received .*${cause}`))
  await picture(page, `${state}, ${when}`)
  // This order comes when the fault is already known. With two waiting orders that makes three to
  // be refused, otherwise just this one.
  meanwhile.push(push(printer))
  for (const order of meanwhile) await says(order, new RegExp(`^failed .*${cause}`))
  await picture(page, `${state}, ${when}, refused`)
  await says(healthy, /^success/)
  await expect
    .poll(() => spoken().slice(before.length))
    .toEqual([expect.stringContaining(ALIASES[printer] ?? '')])

  // Nothing is pushed again from here on: the held order goes on printing, and the refused ones
  // must come out by themselves.
  changePrinter(pc, printer, { state: 'ready' })
  for (const order of held) await says(order, /^received .*打印中/)
  changePrinter(pc, printer, { pageMs: 10 })
  await allCameOut(printer, [...held, ...meanwhile])
  // One alert for the whole trouble: neither the refused orders nor the recovery may add another.
  expect(spoken()).toHaveLength(before.length + 1)
})

/*
 * Drives the operator page in a real browser against a running cloud, with a linked terminal at
 * the other end. Each click is checked by the frame that reaches the terminal, and then by the
 * cloud's own state or the text on the page.
 */
import { expect, test } from 'vitest'
import { launchBrowser } from '../../desktop/bare-browser'
import { startCloud } from '..'
import { device, linkTerminal } from '../test-terminal'

test('clicks send an order, cancel it and set the shop’s hours, and the page tells what came of it', async () => {
  const cloud = await startCloud()
  const { next } = await linkTerminal(cloud)
  const browser = await launchBrowser()
  try {
    const page = await browser.newPage()
    await page.goto(cloud.url)
    await page.getByText('Change something about the next ones').click()
    await page.getByLabel('Copies').fill('3')
    await page.getByLabel('Its files').selectOption('cut in the middle')
    await page.getByRole('button', { name: 'One order for three printers' }).click()
    // One click yields three frames, and each has to be taken before the frame of the next click
    // can be awaited.
    const groups = [await next(), await next(), await next()]
    // The backslashes show that the order travels as a JSON string inside the frame.
    expect(JSON.stringify(groups[0])).toContain('\\"copy_num\\":3')
    const { order_id } = cloud.store.orders[0] ?? {}
    expect([...cloud.faults]).toEqual([[`/files/${order_id}/*`, { transfer: 'cut', times: 1 }]])

    await page.getByRole('button', { name: 'Cancel' }).click()
    expect(await next()).toMatchObject({ type: 'cancel_print_order', order_id })
    await page.getByText('Photo Corner: cancelled').waitFor()
    await page.getByText(`Linked: ${device}`).waitFor()

    await page.getByLabel('From').fill('08:30')
    // The form for new stores further down has a "Set" as well.
    await page.getByRole('button', { name: 'Set' }).first().click()
    const business_hours = { start: '08:30', end: '18:00' }
    expect(await next()).toMatchObject({ type: 'store_status_change', business_hours })
    expect(cloud.store.stores[0]).toMatchObject({ business_hours_mode: 2, business_hours })
  } finally {
    await browser.close()
    await cloud.stop()
  }
})

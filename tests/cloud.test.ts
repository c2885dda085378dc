import { expect, test } from 'vitest'
import { startShop } from '../sim/shop'

test('side by side, each terminal’s page finds the cloud of its own PC', async () => {
  const shops = await Promise.all([startShop(), startShop()])
  const asked = shops.map(async ({ cloud, terminal, stop }, number) => {
    const page = await terminal.page('澜舟印坊')
    await page.evaluate(
      (device_unique_id) =>
        fetch('https://api.olvane.example/print/file-config/get-config', {
          method: 'POST',
          headers: { 'Content-Type': 'application/json' },
          body: JSON.stringify({ device_unique_id }),
        }),
      `terminal ${number}`,
    )
    const request = await cloud.awaitRequest(
      '/print/file-config/get-config',
      // The terminal itself asks, too.
      ({ body }) => body?.device_unique_id === `terminal ${number}`,
    )
    await stop()
    return request.body
  })
  expect(await Promise.all(asked)).toEqual([
    { device_unique_id: 'terminal 0' },
    { device_unique_id: 'terminal 1' },
  ])
})

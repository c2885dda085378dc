import { expect, test } from 'vitest'
import { startCloud } from '../sim/cloud'
import { deploymentFor, hostRulesFor } from '../sim/deployment'
import { createPc } from '../sim/pc'
import { startTerminal } from './program'

test('side by side, each terminal’s page finds the cloud of its own PC', async () => {
  const clouds = await Promise.all([startCloud(), startCloud()])
  const asked = clouds.map(async (cloud, number) => {
    const pc = createPc({ deployment: deploymentFor(cloud.url) })
    const terminal = startTerminal({ pc, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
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
    const request = await cloud.awaitRequest('/print/file-config/get-config')
    await cloud.stop()
    return request.body
  })
  expect(await Promise.all(asked)).toEqual([
    { device_unique_id: 'terminal 0' },
    { device_unique_id: 'terminal 1' },
  ])
})

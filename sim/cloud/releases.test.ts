/*
 * Checks over HTTP what a terminal learns about releases: the update offered to its channel, the
 * package behind the manifest's address, and the release history. Every test starts its own cloud,
 * because an offer changes both the current manifest and the history.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Cloud, startCloud } from '.'
import { device } from './test-terminal'

let cloud: Cloud
// A short script with `{version}` in it lets the tests recognise the version inside the downloaded
// package.
beforeEach(async () => {
  cloud = await startCloud({ store: { installer: '#!/bin/sh\necho {version}\nexit\n' } })
})
afterEach(() => cloud.stop())

const program = { project_id: 'self_print', platform: 'windows', arch: 'x64' }
const ask = async (address: string, query: Record<string, string>) =>
  (await fetch(`${cloud.url}${address}?${new URLSearchParams({ ...program, ...query })}`)).json()
const check = async (channel: string) =>
  (
    await ask('/api/platform/update/check', {
      channel,
      current_version: '1.5.6',
      device_unique_id: device,
    })
  ).data

test('a release is offered to its channel, with a package that fits its checksum or not', async () => {
  expect(await check('production')).toEqual({ hasUpdate: false })
  // Downloads the package and hashes what really arrived. The script with 1.7.0 filled in is 10 +
  // 11 + 5 = 26 bytes; the rest up to 70,000 is padding.
  const hashOf = async (address: string) => {
    const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer())
    expect(new TextDecoder().decode(bytes.subarray(0, 26))).toBe('#!/bin/sh\necho 1.7.0\nexit\n')
    expect(bytes.length).toBe(70_000)
    return `sha256:${createHash('sha256').update(bytes).digest('hex')}`
  }
  cloud.offerRelease({ version: '1.7.0', size: 70_000 })
  const { manifest } = await check('production')
  expect(manifest).toMatchObject({
    version: '1.7.0',
    arch: 'x64',
    packages: { cold: { size: 70_000 } },
  })
  expect(await hashOf(manifest.packages.cold.url)).toBe(manifest.packages.cold.hash)
  expect(await check('test')).toEqual({ hasUpdate: false })

  // The second offer replaces the first. Only the stated checksum is wrong; the package itself
  // must still pass the checks in `hashOf`.
  cloud.offerRelease({ version: '1.7.0', size: 70_000, checksum: 'wrong', form: 'flat' })
  const flat = (await check('production')).manifest
  expect(await hashOf(flat.downloadUrl)).not.toBe(flat.checksum)
})

test('the history tells what was released to a channel, newest first', async () => {
  const query = { channel: 'production', currentVersion: '1.5.6' }
  cloud.offerRelease({ version: '1.7.0' })
  // The limit of 2 cuts off 1.5.5, and the test channel's 1.5.5-rc.1 does not belong here.
  // `toMatchObject` also compares the length of an array.
  const { data } = await ask('/api/updates/versions', { ...query, limit: '2' })
  expect(data.items).toMatchObject([{ version: '1.7.0' }, { version: '1.5.6' }])
  const latest = await ask('/api/updates/versions/latest', query)
  expect(latest).toMatchObject({ success: true, data: { version: '1.7.0', channel: 'production' } })
})

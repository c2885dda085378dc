import os from 'node:os'
import { expect, test, vi } from 'vitest'

test.each([
  ['10.0.19045', { name: 'Windows 10', version: 10, buildVersion: 19045 }],
  ['10.0.22000', { name: 'Windows 11', version: 11 }],
  ['11', { name: 'Windows 11+', version: 11, minorVersion: 0, buildVersion: 0 }],
  ['6.3.9600', { name: 'Unsupported Windows', version: 10, minorVersion: 3 }],
  ['10.0.x', { name: 'Unsupported Windows', version: 10 }],
])('release %s', async (release, version) => {
  vi.resetModules()
  const { getWindowsVersion } = await import('./windows-version')
  vi.spyOn(os, 'release').mockReturnValueOnce(release)
  expect(getWindowsVersion()).toMatchObject(version)
  expect(getWindowsVersion()).toBe(getWindowsVersion())
})

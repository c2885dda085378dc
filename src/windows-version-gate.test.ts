import { expect, test } from 'vitest'
import { isWindowsSupported } from './windows-version-gate'

test.each([
  ['10.0.17763', true],
  ['10.0.22621', true],
  ['10.1', true],
  ['11.0.1', true],
  ['10.0.17134', false],
  ['10.0', false],
  ['6.3.9600', false],
  ['', true],
  ['unknown', true],
])('Windows "%s" is supported: %s', (release, supported) => {
  expect(isWindowsSupported(release)).toBe(supported)
})

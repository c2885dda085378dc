/*
 * Checks two ways of comparing addresses: with a file, where letter case, percent codes, query and
 * hash make no difference, and by origin. Text that is no address gives false in both.
 */
import { expect, test } from 'vitest'
import { isAddressOfFile, isSameOrigin } from './own-address'

test.each([
  ['file:///Program%20Files/%E5%8D%B0%E5%9D%8A/ui/index.html', true],
  ['file:///program%20files/%E5%8D%B0%E5%9D%8A/%75i/index.html?a=1#/login', true],
  ['file:///Program%20Files/%E5%8D%B0%E5%9D%8A/ui/other.html', false],
  ['https://elsewhere/Program%20Files/%E5%8D%B0%E5%9D%8A/ui/index.html', false],
  ['ms-settings:', false],
  ['', false],
])('%s is the address of the page: %s', (address, expected) => {
  expect(isAddressOfFile(address, '/Program Files/印坊/ui/index.html')).toBe(expected)
})

test('an origin is scheme, host and port', () => {
  const base = 'https://releases.example'
  // A longer host name that begins with the right one, or another port, is another origin.
  const addresses = [`${base}/a?b`, `${base}:8443/`, `${base}.evil.example/`, 'http://x', 'x']
  const found = addresses.map((address) => isSameOrigin(address, base))
  expect(found).toEqual([true, false, false, false, false])
})

/*
 * Feeds names and paths as they may come from outside to toSafeFileName: only the last part stays,
 * forbidden characters become underscores, device names get one in front, and a mere .. leaves
 * nothing.
 */
import { expect, test } from 'vitest'
import { toSafeFileName } from './download-name'

test.each([
  ['说明书 v1.2 (final).pdf', '说明书 v1.2 (final).pdf'],
  ['.hidden', '.hidden'],
  ['..\\..\\Startup/run.pdf', 'run.pdf'],
  ['C:\\a\\b.txt', 'b.txt'],
  ['setup.exe:x.pdf', 'setup.exe_x.pdf'],
  ['a<b>|"?*\n.txt', 'a_b______.txt'],
  ['setup.exe. . ', 'setup.exe'],
  ['CON', '_CON'],
  ['lpt1.pdf', '_lpt1.pdf'],
  ['nul .txt', '_nul .txt'],
  ['console.txt', 'console.txt'],
  ['com10.txt', 'com10.txt'],
  ['..', ''],
  ['folder/', ''],
])('%j is saved as %j', (given, safe) => {
  expect(toSafeFileName(given)).toBe(safe)
})

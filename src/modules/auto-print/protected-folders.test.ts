/*
 * Tries `checkSweep` with Windows paths on any system: `path.win32` splits them, and a faked
 * `stat` gives each folder its identity. Spellings and network names that mean one folder get the
 * same number there, so the check has to compare identities, not text. The kept folders are the
 * same in both tables, one for refusals and one for folders that may be swept.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { checkSweep } from './protected-folders'

const kept = {
  personal: ['C:\\Users\\Li\\Documents', 'E:\\Pictures'],
  closed: ['C:\\Windows', 'C:\\ProgramData', 'D:\\Terminal', 'C:\\Users'],
  temp: 'C:\\Users\\Li\\AppData\\Local\\Temp',
}

/** The PC's folders under their other names: shared in the network, or as a drive of their own. */
const otherNames = [
  [/^\\\\shop-pc\\users/, 'c:\\users'],
  [/^z:/, 'c:\\users\\li'],
] as const

beforeEach(() => {
  const folders: string[] = []
  vi.spyOn(fs.promises, 'stat').mockImplementation(async (name) => {
    const spelled = String(name).toLowerCase()
    if (spelled.includes('secret')) throw new Error('EPERM')
    const folder = otherNames
      .reduce((known, [other, own]) => known.replace(other, own), spelled)
      .replace(/\\$/, '')
    // The place in this list serves as the file number, so a folder keeps its identity however it
    // is spelled; each test starts with an empty list.
    if (!folders.includes(folder)) folders.push(folder)
    // Two folders on Windows can differ in the last digits of a number too long for a float.
    const ino = 2n ** 60n + BigInt(folders.indexOf(folder))
    // `identify` reads nothing but these two fields.
    return { dev: 1n, ino } as never
  })
})
afterEach(() => vi.restoreAllMocks())

test.each([
  ['C:\\', 'root'],
  ['\\\\server\\share\\', 'root'],
  ['C:\\Users', 'contains'],
  ['c:\\USERS\\li\\documents', 'contains'],
  ['\\\\SHOP-PC\\Users\\Li\\Documents', 'contains'],
  ['Z:\\Documents', 'contains'],
  ['E:\\pictures', 'contains'],
  ['C:\\Users\\Li\\AppData\\Local\\Temp', 'contains'],
  ['C:\\Users\\Li\\Documents\\prints', 'lies in'],
  ['\\\\SHOP-PC\\Users\\Wang\\Desktop', 'lies in'],
  ['d:\\terminal\\downloads', 'lies in'],
  ['C:\\ProgramData\\Printers', 'lies in'],
  ['C:\\WINDOWS\\Temp', 'lies in'],
  ['F:\\secret\\prints', 'nobody can tell'],
])('%s is never swept: %s', async (folder, reason) => {
  expect(await checkSweep(folder, kept, path.win32)).toEqual({
    success: false,
    reason: expect.stringContaining(reason),
  })
})

// `E:\Pictures` is personal but not closed, so a folder inside passes. The one in `Temp` passes
// although `C:\Users` is closed, since the way up is cut off at `Temp`.
test.each([
  'D:\\prints',
  'D:\\Terminal downloads',
  'E:\\Pictures\\prints',
  'C:\\Users\\Li\\AppData\\Local\\Temp\\print_downloads',
  '\\\\server\\share\\prints',
])('%s may be swept', async (folder) => {
  expect(await checkSweep(folder, kept, path.win32)).toMatchObject({ success: true })
})

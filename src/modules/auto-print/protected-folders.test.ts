import path from 'node:path'
import { expect, test } from 'vitest'
import { findSweepObstacle } from './protected-folders'

const kept = {
  personal: ['C:\\Users\\Li', 'C:\\Users\\Li\\Documents', 'E:\\Pictures'],
  closed: ['C:\\Windows', 'C:\\Program Files', 'D:\\Terminal', 'C:\\Users\\Li\\AppData\\Terminal'],
}

test.each([
  ['C:\\', 'root'],
  ['c:', 'root'],
  ['\\\\server\\share', 'root'],
  ['\\\\server\\share\\', 'root'],
  ['C:\\Users', 'contains'],
  ['c:\\USERS\\li\\documents\\', 'contains'],
  ['E:\\pictures', 'contains'],
  ['C:\\Users\\Li\\AppData', 'contains'],
  ['d:\\terminal\\downloads', 'lies in'],
  ['C:\\WINDOWS\\Temp', 'lies in'],
])('%s is never swept: %s', (folder, reason) => {
  expect(findSweepObstacle(folder, kept, path.win32)).toContain(reason)
})

test.each([
  'D:\\prints',
  'D:\\Terminal downloads',
  'C:\\Users\\Li\\Documents\\prints',
  'C:\\Users\\Li\\AppData\\Local\\Temp',
  '\\\\server\\share\\prints',
])('%s may be swept', (folder) => {
  expect(findSweepObstacle(folder, kept, path.win32)).toBeUndefined()
})

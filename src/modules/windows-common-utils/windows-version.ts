import os from 'node:os'
import type { WindowsVersionInfo } from './types'

/** The first Windows 11 still calls itself version 10. */
const FIRST_BUILD_OF_11 = 22_000

let known: WindowsVersionInfo | undefined

export function getWindowsVersion(): WindowsVersionInfo {
  known ??= readVersion(os.release())
  return known
}

function readVersion(release: string): WindowsVersionInfo {
  const [majorVersion = Number.NaN, minorVersion = 0, buildVersion = 0] = release
    .split('.')
    .map((part) => Number.parseInt(part, 10))
  const numbers = { majorVersion, minorVersion, buildVersion }
  if (majorVersion > 10) return { name: 'Windows 11+', version: 11, ...numbers }
  if (majorVersion === 10 && buildVersion >= FIRST_BUILD_OF_11) {
    return { name: 'Windows 11', version: 11, ...numbers }
  }
  if (majorVersion === 10 && buildVersion >= 0) {
    return { name: 'Windows 10', version: 10, ...numbers }
  }
  return { name: 'Unsupported Windows', version: 10, ...numbers }
}

import path from 'node:path'
import { fileURLToPath } from 'node:url'

/** Where the page comes from in a development run. */
export const DEV_SERVER = process.env.PAGE_SERVER ?? 'http://localhost:5173'

/**
 * Whether an address is that of a file, wherever in it the address points. The browser writes special
 * characters and the drive letter in a way of its own, so the paths are compared.
 */
export function isAddressOfFile(address: string, file: string): boolean {
  try {
    return fileURLToPath(address).toLowerCase() === path.resolve(file).toLowerCase()
  } catch {
    return false // an address of another kind
  }
}

/** Whether an address has the scheme, host and port of another one. */
export function isSameOrigin(address: string, base: string): boolean {
  return URL.canParse(address) && new URL(address).origin === new URL(base).origin
}

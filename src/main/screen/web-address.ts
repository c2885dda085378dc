import os from 'node:os'
import { shell } from 'electron'

/** Whether a text is the address of something on the web; other addresses can start programs. */
export function isWebAddress(address: unknown): address is string {
  return (
    typeof address === 'string' &&
    URL.canParse(address) &&
    ['http:', 'https:'].includes(new URL(address).protocol)
  )
}

/**
 * Hands a web address to the default browser, without waiting for it. One that is only started by this would
 * work in the program's own folder, and keep every update from moving that as long as it is open.
 */
export function openWebAddress(address: unknown): void {
  if (!isWebAddress(address)) {
    console.warn('[System] not a web address, not opened:', address)
    return
  }
  shell
    .openExternal(address, { workingDirectory: os.tmpdir() })
    .catch((error) => console.warn('[System] address not opened:', error))
}

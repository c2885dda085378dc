import { shell } from 'electron'

/** Whether a text is the address of something on the web; other addresses can start programs. */
export function isWebAddress(address: unknown): address is string {
  return (
    typeof address === 'string' &&
    URL.canParse(address) &&
    ['http:', 'https:'].includes(new URL(address).protocol)
  )
}

/** Hands a web address to the default browser, without waiting for it. */
export function openWebAddress(address: unknown): void {
  if (!isWebAddress(address)) {
    console.warn('[System] not a web address, not opened:', address)
    return
  }
  shell.openExternal(address).catch((error) => console.warn('[System] address not opened:', error))
}

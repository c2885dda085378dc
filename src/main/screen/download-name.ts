/** Windows gives these names to devices, whatever ending follows. */
const DEVICE_NAME = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])\s*(\.|$)/i

/**
 * The last part of a name or path from outside, as a name that Windows keeps in the given folder.
 * Empty when nothing usable is left.
 */
export function toSafeFileName(name: string): string {
  const last = name.split(/[\\/]/).pop() ?? ''
  // A colon would write into a hidden stream of another file; Windows drops dots and blanks at the end.
  // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows forbids them
  const kept = last.replace(/[<>:"|?*\u0000-\u001f]/g, '_').replace(/[. ]+$/, '')
  return DEVICE_NAME.test(kept) ? `_${kept}` : kept
}

// Windows commands answer in the code page of the console, which on a Chinese PC is not UTF-8. Files
// without a mark are read and written in it too.

const DOUBLE_BYTE = { 932: 'shift_jis', 936: 'gbk' }

/**
 * Of a code page, the character of each code and the code of each character; 0 where there is none. Every
 * process of the PC needs them at once, so they are built in a few milliseconds.
 * @type {Record<number, { signs: Uint16Array, codes: Uint16Array }>}
 */
const tables = {}

/** @param {number} codePage */
function tableOf(codePage) {
  tables[codePage] ??= buildTable(codePage)
  return tables[codePage]
}

function buildTable(codePage) {
  const tried = []
  for (let lead = 0x80; lead <= 0xff; lead++) {
    tried.push(lead)
    for (let trail = 0x40; trail <= 0xfe; trail++) tried.push((lead << 8) | trail)
  }
  // One call for all, a line each.
  const lines = new Uint8Array(tried.length * 3)
  let end = 0
  for (const code of tried) {
    if (code > 0xff) lines[end++] = code >> 8
    lines[end++] = code & 0xff
    lines[end++] = 0x0a
  }
  const [signs, codes] = [new Uint16Array(0x10000), new Uint16Array(0x10000)]
  const decoded = new TextDecoder(DOUBLE_BYTE[codePage]).decode(lines.subarray(0, end)).split('\n')
  for (let at = 0; at < tried.length; at++) {
    const sign = decoded[at]
    if (sign.length !== 1 || sign === '\ufffd') continue
    const unit = sign.charCodeAt(0)
    signs[tried[at]] = unit
    codes[unit] ||= tried[at]
  }
  return { signs, codes }
}

const isAscii = (text) => /^[\0-\x7f]*$/.test(text)

/** What the code page lacks becomes a question mark. @param {string} text @param {number} codePage */
function encode(text, codePage) {
  if (codePage === 65001 || isAscii(text)) return Buffer.from(text)
  if (!DOUBLE_BYTE[codePage]) return Buffer.from(text.replace(/[^\0-\x7f]/gu, '?'))
  const { codes } = tableOf(codePage)
  const bytes = []
  for (const sign of text) {
    const code = sign < '\x80' ? sign.charCodeAt(0) : codes[sign.charCodeAt(0)] || 0x3f
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Buffer.from(bytes)
}

/**
 * Reads bytes as Windows does: a leading byte takes the next one along whatever that is, so a text in
 * another encoding may lose its closing quote.
 * @param {Buffer} bytes @param {number} codePage
 */
function decode(bytes, codePage) {
  if (codePage === 65001) return new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
  if (!DOUBLE_BYTE[codePage]) return new TextDecoder('windows-1252').decode(bytes)
  if (bytes.every((byte) => byte < 0x80)) return bytes.toString('latin1')
  const { signs } = tableOf(codePage)
  let text = ''
  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at]
    const unit = byte < 0x80 ? byte : signs[byte] || signs[(byte << 8) | bytes[++at]] || 0x3f
    text += String.fromCharCode(unit)
  }
  return text
}

module.exports = { decode, encode }

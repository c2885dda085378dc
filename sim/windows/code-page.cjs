// Windows commands answer in the code page of the console, which on a Chinese PC is not UTF-8. Files
// without a mark are read and written in it too.

const DOUBLE_BYTE = { 932: 'shift_jis', 936: 'gbk' }

/**
 * The characters of a code page by their bytes, and the bytes by character.
 * @type {Record<number, { signs: Map<number, string>, codes: Map<string, number> }>}
 */
const tables = {}

/** @param {number} codePage */
function tableOf(codePage) {
  tables[codePage] ??= buildTable(codePage)
  return tables[codePage]
}

function buildTable(codePage) {
  const candidates = []
  for (let lead = 0x80; lead <= 0xff; lead++) {
    candidates.push([lead])
    for (let trail = 0x40; trail <= 0xfe; trail++) candidates.push([lead, trail])
  }
  // One call for all, a line each: a call for each character takes a tenth of a second.
  const lines = Uint8Array.from(candidates.flatMap((bytes) => [...bytes, 0x0a]))
  const [signs, codes] = [new Map(), new Map()]
  for (const [at, sign] of new TextDecoder(DOUBLE_BYTE[codePage])
    .decode(lines)
    .split('\n')
    .entries()) {
    if (sign.length !== 1 || sign === '\ufffd') continue
    const code = candidates[at].reduce((high, low) => (high << 8) | low)
    signs.set(code, sign)
    if (!codes.has(sign)) codes.set(sign, code)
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
    const code = sign < '\x80' ? sign.charCodeAt(0) : (codes.get(sign) ?? 0x3f)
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
    const single = byte < 0x80 ? String.fromCharCode(byte) : signs.get(byte)
    text += single ?? signs.get((byte << 8) | bytes[++at]) ?? '?'
  }
  return text
}

module.exports = { decode, encode }

// Windows commands answer in the code page of the console, which on a Chinese PC is not UTF-8.

/** @type {Map<string, number> | undefined} */
let gbk

function gbkTable() {
  const table = new Map()
  const decoder = new TextDecoder('gbk')
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) {
      const sign = decoder.decode(Uint8Array.of(lead, trail))
      if (sign.length === 1 && sign !== '\ufffd') table.set(sign, (lead << 8) | trail)
    }
  }
  return table
}

/** @param {string} text @param {number} codePage */
function encode(text, codePage) {
  if (codePage === 65001 || /^[\0-\x7f]*$/.test(text)) return Buffer.from(text)
  if (codePage !== 936) return Buffer.from(text.replace(/[^\0-\x7f]/g, '?'))
  gbk ??= gbkTable()
  const bytes = []
  for (const sign of text) {
    const code = sign < '\x80' ? sign.charCodeAt(0) : (gbk.get(sign) ?? 0x3f)
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Buffer.from(bytes)
}

module.exports = { encode }

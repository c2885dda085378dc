// ConvertTo-Json as Windows PowerShell 5.1 writes it.
const { NotSimulated } = require('../not-simulated.cjs')
const { EnumValue, Hashtable, PsObject, toText, typeName } = require('./values.cjs')

/** This version escapes more than it must. */
const quoted = (text) =>
  JSON.stringify(text).replace(
    /[<>&'\u0085\u2028\u2029]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )

/**
 * @param {unknown} value
 * @param {{ depth: number, isCompact: boolean }} options what lies deeper becomes a text
 */
function toJson(value, { depth, isCompact }) {
  /** @param {number} indent the column where the bracket stands */
  const write = (one, left, indent) => {
    if (one === null || one === undefined) return 'null'
    if (typeof one === 'number' || typeof one === 'boolean') return String(one)
    if (typeof one === 'string') return quoted(one)
    if (one instanceof EnumValue) return String(one.number)
    if (one instanceof Date) return `"\\/Date(${one.getTime()})\\/"`
    const entries = entriesOf(one)
    if (left < 0) return quoted(toText(one))
    const lines = entries.map(([name, item]) => {
      const key = name === undefined ? '' : `${quoted(name)}:${isCompact ? '' : '  '}`
      return key + write(item, left - 1, indent + 4 + key.length)
    })
    const [open, close] = Array.isArray(one) ? '[]' : '{}'
    if (isCompact) return open + lines.join(',') + close
    const pad = `\r\n${' '.repeat(indent)}`
    return `${open}${pad}    ${lines.join(`,${pad}    `)}${pad}${close}`
  }
  return write(value, depth, 0)
}

/** @returns {[string | undefined, unknown][]} */
function entriesOf(value) {
  if (Array.isArray(value)) return value.map((item) => [undefined, item])
  if (value instanceof Hashtable) return Object.entries(value.entries)
  if (value instanceof PsObject && value.type === 'PSCustomObject') {
    return Object.entries(value.properties)
  }
  throw new NotSimulated(`ConvertTo-Json of a whole ${typeName(value)} (choose with Select-Object)`)
}

module.exports = { toJson }

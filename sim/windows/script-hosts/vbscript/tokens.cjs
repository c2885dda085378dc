const { CompileError } = require('./errors.cjs')
const { NotSimulated } = require('../not-simulated.cjs')

const TOKEN =
  /"((?:[^"\r\n]|"")*)("?)|(\d+(?:\.\d*)?(?:e[+-]?\d+)?|\.\d+(?:e[+-]?\d+)?)|&h([\da-f]+)&?|&o?([0-7]+)&?|([a-z]\w*|\[[^\]\r\n]*\])|(<=|=<|>=|=>|<>|><|[-+*/\\^&=<>(),.])/iy
const BLANKS = /(?:[ \t]|_[ \t]*(?:\r\n?|\n))*(?:(?:'|rem\b)[^\r\n]*)?/iy
const END_OF_STATEMENT = /\r\n?|\n|:/y

/**
 * @typedef {{ type: 'string' | 'number' | 'name' | 'sign' | 'end', value: any, text: string,
 *   line: number, column: number, isFirst: boolean, isAfterBlank: boolean }} Token
 * `text` is a name or sign in lower case; `end` ends a statement
 */

/** @param {string} source @returns {Token[]} */
function tokenize(source) {
  const tokens = []
  let at = 0
  let line = 1
  let lineStart = 0
  /** @param {RegExp} pattern */
  const match = (pattern) => {
    pattern.lastIndex = at
    const found = pattern.exec(source)
    if (found) at = pattern.lastIndex
    return found
  }
  const countLines = (text) => {
    for (const found of text.matchAll(/\r\n?|\n/g)) {
      line++
      lineStart = at - text.length + found.index + found[0].length
    }
  }
  while (true) {
    const blanks = match(BLANKS)[0]
    countLines(blanks)
    const place = { line, column: at - lineStart + 1 }
    const add = (type, value, text = '') =>
      tokens.push({ type, value, text, isAfterBlank: blanks !== '', ...place })
    if (at === source.length) {
      add('end')
      return tokens
    }
    const end = match(END_OF_STATEMENT)
    if (end) {
      countLines(end[0])
      add('end', undefined, end[0] === ':' ? ':' : 'line')
      continue
    }
    if (source[at] === '#') throw new NotSimulated('a date literal')
    const found = match(TOKEN)
    if (!found) throw new CompileError(1032, place)
    const [, string, closing, number, hex, octal, name, sign] = found
    if (string !== undefined) {
      if (!closing) throw new CompileError(1033, { line, column: at - lineStart + 1 })
      add('string', string.replace(/""/g, '"'))
    } else if (number) add('number', Number(number))
    else if (hex) add('number', signed(Number.parseInt(hex, 16), hex.length))
    else if (octal) add('number', Number.parseInt(octal, 8))
    else if (name) add('name', name.replace(/^\[|\]$/g, ''), name.toLowerCase())
    else add('sign', sign, { '=<': '<=', '=>': '>=', '><': '<>' }[sign] ?? sign)
  }
}

/** Hexadecimal literals are signed: 16 bits up to four digits, else 32. */
function signed(value, digits) {
  const bits = digits <= 4 ? 16 : 32
  return value >= 2 ** (bits - 1) && value < 2 ** bits ? value - 2 ** bits : value
}

module.exports = { tokenize }

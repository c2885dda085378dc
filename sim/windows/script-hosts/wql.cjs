// The query language of Windows' management data: SELECT fields FROM class WHERE condition.
const { WmiError } = require('./wmi-error.cjs')

const TOKEN =
  /\s*(?:'((?:[^'\\]|\\[\s\S])*)'|"((?:[^"\\]|\\[\s\S])*)"|([A-Za-z_]\w*)|(-?\d+(?:\.\d+)?)|(<=|>=|<>|!=|[=<>(),*]))/y

/** @param {string} text */
function tokenize(text) {
  const tokens = []
  TOKEN.lastIndex = 0
  while (text.slice(TOKEN.lastIndex).trim() !== '') {
    const [, single, double, word, number, sign] = TOKEN.exec(text) ?? invalid()
    const quoted = single ?? double
    // Only a backslash escapes; a doubled quote ends the text and makes the query invalid.
    if (quoted !== undefined) tokens.push({ value: quoted.replace(/\\([\s\S])/g, '$1') })
    else if (number !== undefined) tokens.push({ value: Number(number) })
    else tokens.push({ word: word ?? sign })
  }
  return tokens
}

const invalid = () => {
  throw new WmiError('invalidQuery')
}

/**
 * @param {string} text
 * @returns {{ fields: string[] | '*', className: string, tested: string[], matches: (row: Row) => boolean }}
 * @typedef {(field: string) => unknown} Row gives one of the tested fields
 */
function parseQuery(text) {
  const tokens = tokenize(text)
  const tested = []
  const peek = () => tokens[0]?.word?.toUpperCase()
  const take = (word) => (peek() === word ? Boolean(tokens.shift()) : false)
  const expect = (word) => take(word) || invalid()
  const name = () => (/^\w/.test(tokens[0]?.word ?? '') ? tokens.shift().word : invalid())

  const anyOf = () => {
    const sides = [allOf()]
    while (take('OR')) sides.push(allOf())
    return (row) => sides.some((side) => side(row))
  }
  const allOf = () => {
    const sides = [single()]
    while (take('AND')) sides.push(single())
    return (row) => sides.every((side) => side(row))
  }
  const single = () => {
    if (take('NOT')) {
      const side = single()
      return (row) => !side(row)
    }
    if (!take('(')) return comparison()
    const inner = anyOf()
    expect(')')
    return inner
  }
  const comparison = () => {
    const field = name()
    tested.push(field)
    if (take('IS')) {
      const isWanted = !take('NOT')
      expect('NULL')
      return (row) => (row(field) === null) === isWanted
    }
    const compare = COMPARISONS[tokens.shift()?.word?.toUpperCase()] ?? invalid()
    const wanted = literal()
    return (row) => compare(row(field), wanted)
  }
  const literal = () => {
    const token = tokens.shift() ?? invalid()
    if ('value' in token) return token.value
    const constants = { TRUE: true, FALSE: false, NULL: null }
    return constants[token.word.toUpperCase()] ?? (/^null$/i.test(token.word) ? null : invalid())
  }

  expect('SELECT')
  const fields = take('*') ? '*' : [name()]
  while (fields !== '*' && take(',')) fields.push(name())
  expect('FROM')
  const className = name()
  const matches = take('WHERE') ? anyOf() : () => true
  return tokens.length === 0 ? { fields, className, tested, matches } : invalid()
}

/** Texts are the same in any letter case; a number or flag may stand in the query as a text. */
function order(value, wanted) {
  if (value === null || wanted === null) return value === wanted ? 0 : Number.NaN
  if (typeof value === 'number') return value - Number(wanted)
  const [a, b] = [value, wanted].map((one) => String(one).toLowerCase())
  return a === b ? 0 : a < b ? -1 : 1
}

const COMPARISONS = {
  '=': (a, b) => order(a, b) === 0,
  '<>': (a, b) => order(a, b) !== 0,
  '!=': (a, b) => order(a, b) !== 0,
  '<': (a, b) => order(a, b) < 0,
  '>': (a, b) => order(a, b) > 0,
  '<=': (a, b) => order(a, b) <= 0,
  '>=': (a, b) => order(a, b) >= 0,
  LIKE: (a, b) => a !== null && likePattern(String(b)).test(String(a)),
}

/** @param {string} pattern */
function likePattern(pattern) {
  const source = pattern.replace(/\[[^\]]+\]|[\s\S]/g, (piece) => {
    if (piece === '%') return '[\\s\\S]*'
    if (piece === '_') return '[\\s\\S]'
    if (piece.length > 1) return piece.replace(/\\/g, '\\\\')
    return piece.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&')
  })
  return new RegExp(`^${source}$`, 'iu')
}

module.exports = { parseQuery }

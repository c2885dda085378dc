/**
 * Computes the operators that take a left and a right value. applyBinary finds the word in TESTS,
 * whose yes-or-no answers also filter a list on the left, or in WHOLE, whose functions receive a
 * list as it is. Equality and order rest on compare, where the left value decides the type, while
 * arithmetic rests on toNumber. A failed conversion throws a PsError, which isEqual turns into
 * "not equal"; what is not covered throws NotSimulated.
 */
const { NotSimulated } = require('../not-simulated.cjs')
const { PsError } = require('./errors.cjs')
const { EnumValue, isTrue, itemsOf, PsObject, TimeSpan, toText, typeName } = require('./values.cjs')

const fold = (text, isExact) => (isExact ? text : text.toLowerCase())

/** @param {unknown} value @returns {number} */
function toNumber(value) {
  if (value === null || value === undefined) return 0
  if (typeof value === 'number') return value
  if (typeof value === 'boolean') return value ? 1 : 0
  if (value instanceof EnumValue) return value.number
  const text = toText(value).trim()
  // Only real strings are parsed, and an empty one is 0. The pattern keeps out forms that Number
  // would accept, such as '0x10' or 'Infinity'.
  if (
    typeof value === 'string' &&
    (text === '' || /^[-+]?(\d+\.?\d*|\.\d+)(e[-+]?\d+)?$/i.test(text))
  ) {
    return Number(text)
  }
  throw new PsError(
    {
      'en-US': `Cannot convert value "${text}" to type "System.Int32". Error: "Input string was not in a correct format."`,
      'zh-CN': `无法将值“${text}”转换为类型“System.Int32”。错误:“输入字符串的格式不正确。”`,
    },
    { id: 'InvalidCastFromStringToInteger', category: 'InvalidArgument: (:) []' },
  )
}

/** The right side takes the type of the left one. @returns {number} NaN: neither equal nor in order */
function compare(left, right, isExact) {
  // Null equals only null. Against anything else the NaN makes gt, lt, ge and le all false, and ne
  // true.
  if (left === null || right === null) return left === right ? 0 : Number.NaN
  if (left instanceof EnumValue && typeof right === 'string')
    return compare(left.name, right, isExact)
  // The left side decides: '10' against 9 compares texts and gives -1, since '1' sorts before '9',
  // but 10 against '9' compares numbers and gives 1.
  if (typeof left === 'string' || left instanceof PsObject) {
    const [a, b] = [left, right].map((one) => fold(toText(one), isExact))
    return a === b ? 0 : a < b ? -1 : 1
  }
  if (typeof left === 'boolean') return Number(left) - Number(isTrue(right))
  if (left instanceof Date && right instanceof Date) return left.getTime() - right.getTime()
  if (typeof left !== 'number' && !(left instanceof EnumValue)) {
    throw new NotSimulated(`comparing ${typeName(left)}`)
  }
  return toNumber(left) - toNumber(right)
}

/** Is a value that cannot be turned into the other's type, it only differs. */
function isEqual(left, right, isExact) {
  // 5 -eq 'abc' is simply false, though toNumber throws for 'abc'. The tests of order call compare
  // directly, so 5 -gt 'abc' does throw.
  try {
    return compare(left, right, isExact) === 0
  } catch (error) {
    if (error instanceof PsError) return false
    throw error
  }
}

/** @param {string} text with * and ?, and letters to choose from in [] */
function wildcard(text, isExact = false) {
  // Cuts the text into sets in brackets, signs behind a backtick and single signs, and turns each
  // into its regex form: 'a*.txt' becomes ^a[\s\S]*\.txt$.
  const source = text.replace(/\[[^\]]+\]|`[\s\S]|[\s\S]/g, (piece) => {
    if (piece === '*') return '[\\s\\S]*'
    if (piece === '?') return '[\\s\\S]'
    // A set is passed on as a regex class with its backslashes doubled, so they stay literal. A
    // bracket that never closes is a piece of length 1 and is escaped below.
    if (piece.startsWith('[') && piece.length > 2) return piece.replace(/\\/g, '\\\\')
    // Dropping the backtick leaves its sign to be escaped, so `* matches a real star. Escape only
    // regex syntax signs here: the u flag rejects a needless escape such as \- outside a class.
    return piece.replace(/^`/, '').replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
  })
  return new RegExp(`^${source}$`, isExact ? 'u' : 'iu')
}

/**
 * Builds a new RegExp for each call, so the lastIndex of a g pattern never carries over to the
 * next text.
 */
const pattern = (value, isExact, flags = '') =>
  new RegExp(toText(value), `${flags}${isExact ? '' : 'i'}`)

/** Tests of one value; a list on the left gives those of its items that pass. */
const TESTS = {
  eq: (a, b, isExact) => isEqual(a, b, isExact),
  ne: (a, b, isExact) => !isEqual(a, b, isExact),
  gt: (a, b, isExact) => compare(a, b, isExact) > 0,
  lt: (a, b, isExact) => compare(a, b, isExact) < 0,
  ge: (a, b, isExact) => compare(a, b, isExact) >= 0,
  le: (a, b, isExact) => compare(a, b, isExact) <= 0,
  like: (a, b, isExact) => wildcard(toText(b), isExact).test(toText(a)),
  notlike: (a, b, isExact) => !wildcard(toText(b), isExact).test(toText(a)),
  match: (a, b, isExact) => pattern(b, isExact).test(toText(a)),
  notmatch: (a, b, isExact) => !pattern(b, isExact).test(toText(a)),
}

const contains = (list, value, isExact) => itemsOf(list).some((one) => isEqual(one, value, isExact))

const WHOLE = {
  contains,
  notcontains: (a, b, isExact) => !contains(a, b, isExact),
  in: (a, b, isExact) => contains(b, a, isExact),
  notin: (a, b, isExact) => !contains(b, a, isExact),
  replace: (a, b, isExact) => {
    // A single right operand removes what it finds: 'abc' -replace 'b' gives 'ac'. Unlike the
    // Replace method, $1 and $& in the replacement are expanded.
    const [search, put = ''] = Array.isArray(b) ? b : [b]
    const change = (one) => toText(one).replace(pattern(search, isExact, 'g'), toText(put))
    return Array.isArray(a) ? a.map(change) : change(a)
  },
  // Groups captured by the pattern stay in the result: 'a1b' split by '(\d)' gives a, 1, b.
  split: (a, b, isExact) => itemsOf(a).flatMap((one) => toText(one).split(pattern(b, isExact))),
  join: (a, b) => itemsOf(a).map(toText).join(toText(b)),
  f: (a, b) => {
    const values = Array.isArray(b) ? b : [b]
    return toText(a).replace(/\{\{|\}\}|\{(\d+)([^}]*)\}/g, (all, at, format) => {
      // No index means a doubled brace, which shrinks to one: '{{0}}' gives '{0}'.
      if (at === undefined) return all[0]
      if (format) throw new NotSimulated(`the format ${all}`)
      return toText(values[Number(at)])
    })
  },
  '+': (a, b) => {
    // Makes a new list and leaves the left one as it was; a list on the right adds its items, not
    // itself.
    if (Array.isArray(a)) return [...a, ...(Array.isArray(b) ? b : [b])]
    if (a === null) return b
    // '1' + 2 gives the text '12', but 1 + '2' falls through to the last line and gives 3.
    if (typeof a === 'string') return a + toText(b)
    if (a instanceof Date && b instanceof TimeSpan) return new Date(a.getTime() + b.ms)
    return toNumber(a) + toNumber(b)
  },
  '-': (a, b) => {
    if (!(a instanceof Date)) return toNumber(a) - toNumber(b)
    return b instanceof Date
      ? new TimeSpan(a.getTime() - b.getTime())
      : new Date(a.getTime() - b.ms)
  },
  '*': (a, b) => (typeof a === 'string' ? a.repeat(toNumber(b)) : toNumber(a) * toNumber(b)),
  '/': (a, b) => toNumber(a) / divisor(b),
  '%': (a, b) => toNumber(a) % divisor(b),
  '..': (a, b) => {
    const [from, to] = [toNumber(a), toNumber(b)]
    // Both ends belong to the range, and it may run down: 5..3 has length 3 and step -1, so 5, 4,
    // 3.
    const step = from <= to ? 1 : -1
    return Array.from({ length: Math.abs(to - from) + 1 }, (_, at) => from + at * step)
  },
  band: (a, b) => toNumber(a) & toNumber(b),
  bor: (a, b) => toNumber(a) | toNumber(b),
  bxor: (a, b) => toNumber(a) ^ toNumber(b),
  xor: (a, b) => isTrue(a) !== isTrue(b),
}

/**
 * JavaScript would answer Infinity or NaN, so zero must be caught before dividing.
 */
function divisor(value) {
  const number = toNumber(value)
  if (number !== 0) return number
  const texts = { 'en-US': 'Attempted to divide by zero.', 'zh-CN': '试图除以零。' }
  throw new PsError(texts, { category: 'NotSpecified: (:) []' })
}

/** @param {string} word in lower case; `c` and `i` before it choose how letters count */
function applyBinary(word, left, right) {
  const isKnown = (name) => Object.hasOwn(TESTS, name) || Object.hasOwn(WHOLE, name)
  // The whole word is tried first; otherwise 'contains' would lose its c and 'in' its i. 'ceq' is
  // not known, so it becomes 'eq' with exact case.
  const operator = isKnown(word) ? word : word.slice(1)
  const isExact = operator !== word && word.startsWith('c')
  const test = Object.hasOwn(TESTS, operator) && TESTS[operator]
  if (test) {
    // With a list on the left the answer is a list, even of one item or none: 1,2,3 -gt 1 gives 2,
    // 3.
    return Array.isArray(left)
      ? left.filter((one) => test(one, right, isExact))
      : test(left, right, isExact)
  }
  if (!isKnown(operator)) throw new NotSimulated(`the operator -${word}`)
  return WHOLE[operator](left, right, isExact)
}

module.exports = { applyBinary, toNumber, wildcard }

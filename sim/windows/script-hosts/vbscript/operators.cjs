const { NotSimulated } = require('../not-simulated.cjs')
const { ScriptError } = require('./errors.cjs')
const { HostObject } = require('./host-object.cjs')
const { toNumber, toText, toWhole } = require('./values.cjs')

/** @param {string} operator @param {unknown} value */
function applyUnary(operator, value) {
  if (value === null) return null
  if (operator !== 'not') return operator === '-' ? -toNumber(value) : toNumber(value)
  return typeof value === 'boolean' ? !value : ~toWhole(value)
}

/** @param {string} operator @param {unknown} left @param {unknown} right */
function applyBinary(operator, left, right) {
  if (operator === 'is') return isSame(left, right)
  if (operator === '&') {
    if (left === null && right === null) return null
    return toText(left ?? '') + toText(right ?? '')
  }
  if (Object.hasOwn(LOGIC, operator)) return combine(LOGIC[operator], left, right)
  if (left === null || right === null) return null
  if (Object.hasOwn(COMPARISONS, operator)) return COMPARISONS[operator](compare(left, right))
  if (operator === '+' && isJoin([left, right])) return toText(left) + toText(right)
  return ARITHMETIC[operator](toNumber(left), toNumber(right))
}

/** The plus sign joins two texts, and a text with Empty. */
const isJoin = (sides) =>
  sides.some((one) => typeof one === 'string') &&
  sides.every((one) => typeof one === 'string' || one === undefined)

function isSame(left, right) {
  if (left instanceof HostObject && right instanceof HostObject) return left === right
  throw new ScriptError(424)
}

/** Negative, zero or positive. */
function compare(left, right) {
  const texts = [left, right].filter((one) => typeof one === 'string').length
  if (texts === 1 && left !== undefined && right !== undefined) {
    // The outcome depends on which of them is a literal; no script should lean on that.
    throw new NotSimulated('comparing a text with a number or flag (use CStr or CLng)')
  }
  if (texts === 0) return toNumber(left) - toNumber(right)
  const [a, b] = [toText(left), toText(right)]
  return a === b ? 0 : a < b ? -1 : 1
}

const COMPARISONS = {
  '=': (order) => order === 0,
  '<>': (order) => order !== 0,
  '<': (order) => order < 0,
  '>': (order) => order > 0,
  '<=': (order) => order <= 0,
  '>=': (order) => order >= 0,
}

const whole = (calculate) => (a, b) => {
  const [left, right] = [toWhole(a), toWhole(b)]
  if (right === 0) throw new ScriptError(11)
  return calculate(left, right)
}

const ARITHMETIC = {
  '+': (a, b) => a + b,
  '-': (a, b) => a - b,
  '*': (a, b) => a * b,
  '/': (a, b) => {
    if (b === 0) throw new ScriptError(11)
    return a / b
  },
  '\\': whole((a, b) => Math.trunc(a / b)),
  mod: whole((a, b) => a % b),
  '^': (a, b) => a ** b,
}

const LOGIC = {
  and: (a, b) => a & b,
  or: (a, b) => a | b,
  xor: (a, b) => a ^ b,
  eqv: (a, b) => ~(a ^ b),
  imp: (a, b) => ~a | b,
}

/** Both sides are always worked out. Null leaves the answer open where it could change it. */
function combine(logic, left, right) {
  const sides = [left, right].map((one) => (one === null ? [0, -1] : [toWhole(one)]))
  const answers = new Set(sides[0].flatMap((a) => sides[1].map((b) => logic(a, b))))
  if (answers.size > 1) return null
  const [answer] = answers
  return [left, right].every((one) => one === null || typeof one === 'boolean')
    ? answer !== 0
    : answer
}

module.exports = { applyBinary, applyUnary }

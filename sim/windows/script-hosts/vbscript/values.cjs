// The values of VBScript: texts, numbers and flags are those of JavaScript, `undefined` is Empty and
// `null` is Null. Lists are arrays, which are copied when they are assigned.
const { numberText } = require('../number-text.cjs')
const { ScriptError } = require('./errors.cjs')
const { HostObject } = require('./host-object.cjs')

/** An object variable without an object. */
const NOTHING = new HostObject('Nothing', {})

/** @param {unknown} value @returns {string} */
function toText(value) {
  if (typeof value === 'string') return value
  if (value === undefined) return ''
  if (value === null) throw new ScriptError(94)
  if (typeof value === 'number') return numberText(value)
  if (typeof value === 'boolean') return value ? 'True' : 'False'
  if (value instanceof HostObject) return toText(value.standard())
  throw new ScriptError(13)
}

const NUMBER = /^\s*[-+]?(\d+\.?\d*|\.\d+)(e[-+]?\d+)?\s*$/i
const isNumeric = (value) => typeof value !== 'string' || NUMBER.test(value)

/** @param {unknown} value @returns {number} */
function toNumber(value) {
  if (typeof value === 'number') return value
  if (value === undefined) return 0
  if (value === null) throw new ScriptError(94)
  if (typeof value === 'boolean') return value ? -1 : 0
  if (typeof value === 'string' && isNumeric(value)) return Number(value)
  if (value instanceof HostObject) return toNumber(value.standard())
  throw new ScriptError(13)
}

/** Halves go to the even neighbour. @param {unknown} value */
function toWhole(value) {
  const number = toNumber(value)
  const floor = Math.floor(number)
  if (number - floor !== 0.5) return Math.round(number)
  return floor % 2 === 0 ? floor : floor + 1
}

/** @param {unknown} value @returns {boolean} */
function toFlag(value) {
  if (typeof value === 'string' && /^(true|false)$/i.test(value)) return value.length === 4
  return toNumber(value) !== 0
}

/** Null holds in no condition. @param {unknown} value */
const holds = (value) => value !== null && toFlag(value)

module.exports = { holds, isNumeric, NOTHING, toFlag, toNumber, toText, toWhole }

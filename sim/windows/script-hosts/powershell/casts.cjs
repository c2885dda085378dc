const { NotSimulated } = require('../not-simulated.cjs')
const { toNumber } = require('./operators.cjs')
const { Hashtable, isTrue, itemsOf, PsObject, toText } = require('./values.cjs')

/** Halves go to the even neighbour. */
function toWhole(value) {
  const number = toNumber(value)
  const floor = Math.floor(number)
  if (number - floor !== 0.5) return Math.round(number)
  return floor % 2 === 0 ? floor : floor + 1
}

const CASTS = {
  string: toText,
  int: toWhole,
  int32: toWhole,
  long: toWhole,
  int64: toWhole,
  uint32: toWhole,
  double: toNumber,
  bool: isTrue,
  void: () => undefined,
  array: itemsOf,
  'object[]': itemsOf,
  'string[]': (value) => itemsOf(value).map(toText),
  ordered: (value) => value,
  pscustomobject: (value) =>
    value instanceof Hashtable ? new PsObject('PSCustomObject', { ...value.entries }) : value,
}

/** @param {string} type @param {unknown} value */
function castTo(type, value) {
  const name = type.toLowerCase().replace(/^system\./, '')
  if (!Object.hasOwn(CASTS, name)) throw new NotSimulated(`the type [${type}]`)
  return CASTS[name](value)
}

module.exports = { castTo, toWhole }

// What scripts use of .NET's values: their fields and methods.
const { NotSimulated } = require('../not-simulated.cjs')
const { PsError } = require('./errors.cjs')
const { toNumber } = require('./operators.cjs')
const {
  EnumValue,
  findKey,
  Hashtable,
  PsObject,
  TimeSpan,
  toText,
  typeName,
} = require('./values.cjs')

/**
 * callMethod hands each entry the string first and then the script's arguments. Those pass through
 * toText or toNumber, so a number can stand where a text is expected.
 */
const TEXT_METHODS = {
  Trim: (text, signs) => (signs === undefined ? text.trim() : refuse('Trim of chosen signs')),
  TrimStart: (text) => text.trimStart(),
  TrimEnd: (text) => text.trimEnd(),
  ToLower: (text) => text.toLowerCase(),
  ToUpper: (text) => text.toUpperCase(),
  ToLowerInvariant: (text) => text.toLowerCase(),
  ToUpperInvariant: (text) => text.toUpperCase(),
  ToString: (text) => text,
  // The replacement is given as a function so that signs like $& in it stay plain text; as a
  // string, replaceAll would expand them.
  Replace: (text, search, put) => text.replaceAll(toText(search), () => toText(put)),
  Contains: (text, part) => text.includes(toText(part)),
  StartsWith: (text, part) => text.startsWith(toText(part)),
  EndsWith: (text, part) => text.endsWith(toText(part)),
  IndexOf: (text, part) => text.indexOf(toText(part)),
  Split: (text, separator) => text.split(toText(separator)),
  // The second argument is a length, but slice wants an end: Substring(2, 3) of 'abcdef' becomes
  // slice(2, 5), 'cde'.
  Substring: (text, from, length) =>
    text.slice(
      toNumber(from),
      length === undefined ? undefined : toNumber(from) + toNumber(length),
    ),
  Equals: (text, other) => text === other,
}

const two = (number) => String(number).padStart(2, '0')
const DATE_PARTS = {
  yyyy: (date) => date.getFullYear(),
  MM: (date) => two(date.getMonth() + 1),
  dd: (date) => two(date.getDate()),
  HH: (date) => two(date.getHours()),
  mm: (date) => two(date.getMinutes()),
  ss: (date) => two(date.getSeconds()),
  fff: (date) => String(date.getMilliseconds()).padStart(3, '0'),
  T: () => 'T',
}
const DATE_METHODS = {
  ToString: (date, format) => {
    const full = { s: 'yyyy-MM-ddTHH:mm:ss' }[format] ?? format
    // The lone s is already spelled out here, so any other format of one sign is refused, as are a
    // missing one and one with letters outside the table.
    if (!full || /[^yMdHmsfT\s:./-]|^.$/.test(full))
      refuse(`a date in the format "${format ?? ''}"`)
    // Letter case separates MM, the month, from mm, the minutes: 7 March 2024, 09:05:03 in format
    // s gives 2024-03-07T09:05:03.
    return full.replace(/yyyy|MM|dd|HH|mm|ss|fff|T/g, (part) => DATE_PARTS[part](date))
  },
  ToUniversalTime: () => refuse('ToUniversalTime'),
}
const DATE_FIELDS = {
  Year: (date) => date.getFullYear(),
  Month: (date) => date.getMonth() + 1,
  Day: (date) => date.getDate(),
  Hour: (date) => date.getHours(),
  Minute: (date) => date.getMinutes(),
  Second: (date) => date.getSeconds(),
}
/**
 * Fractions are kept: 90,000 ms give 1.5 as TotalMinutes.
 */
const SPAN_FIELDS = {
  TotalMilliseconds: ({ ms }) => ms,
  TotalSeconds: ({ ms }) => ms / 1000,
  TotalMinutes: ({ ms }) => ms / 60_000,
  TotalHours: ({ ms }) => ms / 3_600_000,
  TotalDays: ({ ms }) => ms / 86_400_000,
}

/** @returns {never} */
function refuse(what) {
  // A throw cannot stand inside an expression; this call can, as in the conditional of Trim.
  throw new NotSimulated(what)
}

/** The value of a property; one that is missing is null. @param {unknown} value @param {string} name */
function getMember(value, name) {
  if (value === null || value === undefined) return /^count$/i.test(name) ? 0 : null
  // Stored entries come before the built-in names below, so a hashtable with an entry called Count
  // answers with that entry.
  if (value instanceof Hashtable && findKey(value.entries, name)) return value.get(name)
  if (value instanceof PsObject && value.has(name)) return value.get(name)
  if (Array.isArray(value)) {
    if (/^(count|length)$/i.test(name)) return value.length
    // A list answers with that member of all its items.
    const found = value.filter((one) => hasMember(one, name)).map((one) => getMember(one, name))
    // Items without the member, or with null in it, are already dropped. One remaining value comes
    // back bare, not in a list, and none gives null.
    return found.length > 1 ? found : (found[0] ?? null)
  }
  if (typeof value === 'string' && /^length$/i.test(name)) return value.length
  const fields = value instanceof Date ? DATE_FIELDS : value instanceof TimeSpan ? SPAN_FIELDS : {}
  const key = findKey(fields, name)
  if (key) return fields[key](value)
  // An unlisted field of a date or span stops here; otherwise it would reach the last line and
  // read as null.
  if (value instanceof Date || value instanceof TimeSpan) refuse(`${typeName(value)}.${name}`)
  if (value instanceof EnumValue && /^value__$/i.test(name)) return value.number
  if (value instanceof Hashtable && /^(keys|values|count)$/i.test(name)) {
    const all = Object[name.toLowerCase() === 'values' ? 'values' : 'keys'](value.entries)
    return /^count$/i.test(name) ? all.length : all
  }
  // A single value counts as a list of one: 'abc' has Count 1, while its Length was answered above
  // as 3.
  return /^(count|length)$/i.test(name) ? 1 : null
}

/**
 * Objects and hashtables are asked directly, because getMember would answer 1 for a Count they do
 * not hold.
 */
const hasMember = (value, name) =>
  value instanceof PsObject || value instanceof Hashtable
    ? value.get(name) !== null
    : getMember(value, name) !== null

/** @param {unknown} value @param {string} name @param {unknown[]} args */
function callMethod(value, name, args) {
  if (value === null || value === undefined) {
    const texts = {
      'en-US': 'You cannot call a method on a null-valued expression.',
      'zh-CN': '不能对 Null 值表达式调用方法。',
    }
    // A PsError is part of the script's own run: Run.statements can note it and go on to the next
    // statement.
    throw new PsError(texts, { id: 'InvokeMethodOnNull' })
  }
  const methods =
    typeof value === 'string' ? TEXT_METHODS : value instanceof Date ? DATE_METHODS : {}
  const key = findKey(methods, name)
  if (key) return methods[key](value, ...args)
  // Only values without a ToString in their table get here. A date finds its own first, which
  // refuses a call without a format.
  if (/^tostring$/i.test(name) && args.length === 0) return toText(value)
  throw new NotSimulated(`${typeName(value)}.${name}()`)
}

module.exports = { callMethod, getMember }

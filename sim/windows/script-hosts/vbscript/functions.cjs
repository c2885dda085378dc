/**
 * Holds the functions and constants that scripts can use without declaring them, and hands them
 * out by name through `builtIn`. Values are plain JavaScript ones: null is Null, undefined is
 * Empty, an array is a list, and objects are `HostObject`s. Arguments are mostly converted by the
 * helpers from `values.cjs`, while `ofText`, `count`, `find` and `sized` hold the rules that
 * several functions share. What is known to exist but has no counterpart here throws
 * `NotSimulated`, so a script does not run on with a wrong answer.
 */
const { NotSimulated } = require('../not-simulated.cjs')
const { ScriptError } = require('./errors.cjs')
const { HostObject } = require('./host-object.cjs')
const { isNumeric, NOTHING, toFlag, toNumber, toText, toWhole } = require('./values.cjs')

/** For functions of a text that answer Null with Null. */
const ofText =
  (change) =>
  (text, ...rest) =>
    text === null ? null : change(toText(text), ...rest)

/** @param {unknown} value a length or place */
function count(value, least = 0) {
  // Converts first and compares after, so the limit applies to the whole number. Below `least` the
  // script gets error 5: -1 as a length, or 0 as a place.
  const number = toWhole(value)
  if (number < least) throw new ScriptError(5)
  return number
}

/** Texts are compared letter by letter unless the comparison is 1. */
const folded = (text, comparison) => (toWhole(comparison) === 1 ? text.toLowerCase() : text)

function find(args, search) {
  // The place to start from may stand before the texts.
  const hasStart = args.length > 2 || typeof args[0] === 'number'
  // Without a start the search begins at 1: ("abc", "c") becomes 1, "abc", "c". A comparison can
  // only be given together with a start, so more than two arguments mean that the start comes
  // first.
  const [start, text, wanted, comparison = 0] = hasStart ? args : [1, ...args]
  // Comes before the check of the start, so Null is the answer even when the start is out of
  // range.
  if (text === null || wanted === null) return null
  const from = count(start, 1)
  const texts = [text, wanted].map((one) => folded(toText(one), comparison))
  return search(texts[0], texts[1], from)
}

/** InStr and the others count from 1. */
const FUNCTIONS = {
  LCase: ofText((text) => text.toLowerCase()),
  UCase: ofText((text) => text.toUpperCase()),
  Trim: ofText((text) => text.replace(/^ +| +$/g, '')),
  LTrim: ofText((text) => text.replace(/^ +/, '')),
  RTrim: ofText((text) => text.replace(/ +$/, '')),
  Len: ofText((text) => text.length),
  StrReverse: ofText((text) => text.split('').reverse().join('')),
  Left: ofText((text, length) => text.slice(0, count(length))),
  Right: ofText((text, length) => text.slice(Math.max(0, text.length - count(length)))),
  Mid: ofText((text, start, length) => {
    // Places count from 1, slices from 0: for "abcd", 2, 2 the slice runs from 1 to 3 and gives
    // "bc". Without a length it runs to the end.
    const from = count(start, 1) - 1
    return text.slice(from, length === undefined ? undefined : from + count(length))
  }),
  InStr: (...args) =>
    find(args, (text, wanted, from) => {
      // Must come before the search: `indexOf` finds an empty text anywhere, so an empty `wanted`
      // would give 1 in an empty text instead of 0.
      if (text === '' || from > text.length) return 0
      return text.indexOf(wanted, from - 1) + 1
    }),
  Replace: (text, wanted, replacement, start = 1, times = -1, comparison = 0) => {
    const [rest, search, put] = [toText(text), toText(wanted), toText(replacement)]
    if (toWhole(start) !== 1 || toWhole(times) !== -1) throw new NotSimulated('a part of Replace')
    // An empty pattern would match between the letters and turn "ab" into "xaxbx" for the
    // replacement "x".
    if (search === '') return rest
    // Signs with a meaning in patterns are escaped, so that "." replaces dots only.
    const pattern = search.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    // The replacement is given as a function because `$&` or `$1` in a plain text would be filled
    // in by JavaScript.
    return rest.replace(new RegExp(pattern, toWhole(comparison) === 1 ? 'gi' : 'g'), () => put)
  },
  Split: (text, separator = ' ') => {
    const all = toText(text)
    // JavaScript would split an empty text into one empty piece; here the list is empty and UBound
    // gives -1.
    return all === '' ? [] : all.split(toText(separator))
  },
  Join: (list, separator = ' ') => {
    if (!Array.isArray(list)) throw new ScriptError(13)
    return list.map(toText).join(toText(separator))
  },
  StrComp: (a, b, comparison = 0) => {
    if (a === null || b === null) return null
    const [left, right] = [a, b].map((one) => folded(toText(one), comparison))
    // The order is that of the UTF-16 codes, so "Z" comes before "a" unless the texts were folded.
    return left === right ? 0 : left < right ? -1 : 1
  },
  Space: (length) => ' '.repeat(count(length)),
  String: (length, text) =>
    (typeof text === 'number' ? String.fromCharCode(text) : toText(text)[0]).repeat(count(length)),
  AscW: (text) => toText(text).charCodeAt(0),
  // The mask brings negative codes into range: -257 becomes 65279.
  ChrW: (code) => String.fromCharCode(toWhole(code) & 0xffff),
  Chr: (code) => {
    const number = toWhole(code)
    if (number >= 0 && number < 128) return String.fromCharCode(number)
    throw new NotSimulated('Chr beyond 127 (use ChrW)')
  },
  // The shift reads the number as 32 bits without a sign: -65536 gives FFFF0000, where `toString`
  // alone would give a minus sign.
  Hex: (value) => (toWhole(value) >>> 0).toString(16).toUpperCase(),
  Abs: (value) => Math.abs(toNumber(value)),
  // Rounds down, where Fix cuts towards zero: -2.5 gives -3 here and -2 there.
  Int: (value) => Math.floor(toNumber(value)),
  Fix: (value) => Math.trunc(toNumber(value)),
  CStr: toText,
  CInt: toWhole,
  CLng: toWhole,
  CDbl: toNumber,
  CBool: toFlag,
  Array: (...items) => items,
  UBound: (list) => sized(list).length - 1,
  // The result is 0 for every list; going through `sized` keeps the errors for values without
  // bounds.
  LBound: (list) => sized(list).length * 0,
  IsNull: (value) => value === null,
  IsEmpty: (value) => value === undefined,
  IsArray: (value) => Array.isArray(value),
  IsObject: (value) => value instanceof HostObject,
  IsNumeric: (value) =>
    value !== null && !Array.isArray(value) && !(value instanceof HostObject) && isNumeric(value),
  TypeName: (value) => {
    if (value === undefined) return 'Empty'
    if (value === null) return 'Null'
    if (Array.isArray(value)) return 'Variant()'
    if (value instanceof HostObject) return value.type
    if (typeof value !== 'number') return typeof value === 'string' ? 'String' : 'Boolean'
    // Numbers carry no type of their own, so the name follows from the value: 2.5 is Double, 12 is
    // Integer, 40000 is Long, and 2.0 cannot be told from 2.
    if (!Number.isInteger(value)) return 'Double'
    return Math.abs(value) < 2 ** 15 ? 'Integer' : 'Long'
  },
}

/** @returns {unknown[]} a list that has bounds */
function sized(list) {
  if (!Array.isArray(list)) throw new ScriptError(13)
  // A list flagged `isUnsized` has no bounds yet and fails with 9, unlike an empty list, whose
  // UBound is -1.
  if (list.isUnsized) throw new ScriptError(9)
  return list
}

const CONSTANTS = {
  vbCr: '\r',
  vbLf: '\n',
  vbCrLf: '\r\n',
  vbNewLine: '\r\n',
  vbTab: '\t',
  vbNullChar: '\0',
  vbNullString: '',
  vbBinaryCompare: 0,
  vbTextCompare: 1,
  vbObjectError: -2147221504,
  vbTrue: -1,
  vbFalse: 0,
  Nothing: NOTHING,
}

/** Exist on Windows; a script that uses one is told so. */
const OTHERS =
  'Asc Atn CByte CCur CDate Cos CSng Date DateAdd DateDiff DatePart DateSerial DateValue Day Escape Eval Exp Filter FormatCurrency FormatDateTime FormatNumber FormatPercent GetLocale GetRef Hour InputBox InStrRev IsDate LoadPicture Log Minute Month MonthName MsgBox Now Oct RGB Rnd Round ScriptEngine Second SetLocale Sgn Sin Sqr Tan Time Timer TimeSerial TimeValue Unescape VarType Weekday WeekdayName Year'

/**
 * Keys are in lower case like the names that the parser gives. A Map has no inherited keys, so a
 * script's variable called `constructor` finds nothing here.
 */
const BUILT_IN = new Map(
  [...Object.entries(FUNCTIONS), ...Object.entries(CONSTANTS)].map(([name, value]) => [
    name.toLowerCase(),
    value,
  ]),
)
const UNKNOWN = new Set(OTHERS.toLowerCase().split(' '))

/** @param {string} name in lower case @returns {any} a function, a constant or undefined */
function builtIn(name) {
  // Comes before the lookup, which would answer undefined and make the function look like a name
  // that does not exist.
  if (UNKNOWN.has(name)) throw new NotSimulated(name)
  return BUILT_IN.get(name)
}

module.exports = { builtIn }

// What scripts use of .NET's types, and of the few objects that only they give.
const { NotSimulated } = require('../not-simulated.cjs')
const { toWhole } = require('./casts.cjs')
const { callMethod } = require('./members.cjs')
const { toNumber } = require('./operators.cjs')
const { findKey, itemsOf, PsObject, toText } = require('./values.cjs')

const encodingOf = (page) => new PsObject('Encoding', { CodePage: page })
/**
 * Maps a code page to the name that Buffer knows it by. An encoding of another page can still be
 * made, say by GetEncoding(936), but useEncoding throws NotSimulated once its texts or bytes are
 * asked for.
 */
const NODE_ENCODINGS = { 65001: 'utf8', 1200: 'utf16le', 20127: 'ascii' }

/** Static members, by type without "System.". `run` is the running script. */
const STATICS = {
  'text.encoding': {
    UTF8: () => encodingOf(65001),
    Unicode: () => encodingOf(1200),
    ASCII: () => encodingOf(20127),
    GetEncoding: (_run, name) =>
      encodingOf(/^utf-?8$/i.test(toText(name)) ? 65001 : toNumber(name)),
  },
  'text.utf8encoding': { new: () => encodingOf(65001) },
  convert: {
    FromBase64String: (_run, text) => Buffer.from(toText(text), 'base64'),
    ToBase64String: (_run, bytes) => bytes.toString('base64'),
  },
  console: {
    OutputEncoding: (run) => encodingOf(run.output.codePage),
    Out: () => new PsObject('TextWriter', {}),
    // `void` keeps the result undefined, from which itemsOf makes no items, so writing hands no
    // value on.
    Write: (run, text) => void run.write(toText(text)),
    WriteLine: (run, text = '') => void run.write(`${toText(text)}\r\n`),
  },
  datetime: { Now: () => new Date() },
  environment: {
    NewLine: () => '\r\n',
    GetEnvironmentVariable: (run, name) => run.environment[toText(name)] ?? null,
  },
  string: {
    Empty: () => '',
    IsNullOrEmpty: (_run, text) => toText(text) === '',
    IsNullOrWhiteSpace: (_run, text) => toText(text).trim() === '',
    Join: (_run, separator, items) => itemsOf(items).map(toText).join(toText(separator)),
  },
  math: {
    // Moves the digits to keep before the point, lets toWhole drop the rest and moves them back:
    // 3.14159 with 2 digits becomes 314.159, then 314, then 3.14.
    Round: (_run, number, digits = 0) => toWhole(toNumber(number) * 10 ** digits) / 10 ** digits,
    Floor: (_run, number) => Math.floor(toNumber(number)),
  },
}

/** @param {any} run @param {string} type @param {string} name @param {unknown[]} [args] */
function useStatic(run, type, name, args = []) {
  // `[System.Math]` and `[math]` both lead to `math`. An unknown type gets an empty record, so it
  // ends in the same NotSimulated as an unknown member.
  const members = STATICS[type.toLowerCase().replace(/^system\./, '')] ?? {}
  const key = findKey(members, name)
  if (!key) throw new NotSimulated(`[${type}]::${name}`)
  return members[key](run, ...args)
}

/** Texts and bytes, `[Text.Encoding]::UTF8.GetString(…)`. */
function useEncoding(encoding, name, value) {
  const nodeName = NODE_ENCODINGS[encoding.get('CodePage')]
  if (nodeName && /^getstring$/i.test(name)) return value.toString(nodeName)
  if (nodeName && /^getbytes$/i.test(name)) return Buffer.from(toText(value), nodeName)
  throw new NotSimulated(`Encoding.${name}`)
}

/** @param {any} run @param {unknown} value @param {string} name @param {unknown[]} args */
function callMember(run, value, name, args) {
  const type = value instanceof PsObject ? value.type : undefined
  if (type === 'Encoding') return useEncoding(value, name, args[0])
  // `[Console]::Out` holds no state of its own: its Write and WriteLine are looked up again among
  // the statics of `console`, with the same `run`.
  return type === 'TextWriter'
    ? useStatic(run, 'console', name, args)
    : callMethod(value, name, args)
}

module.exports = { callMember, useStatic }

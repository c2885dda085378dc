// Reads the texts of PowerShell: plain in single quotes, with variables and escapes in double ones.
const { DOUBLE, ParseError, SINGLE } = require('./source.cjs')

const PLAIN = new RegExp(`${SINGLE}((?:[^'\\u2018-\\u201b]|${SINGLE}{2})*)${SINGLE}`, 'y')
const PLAIN_BLOCK = /@'[ \t]*\r?\n([\s\S]*?)\r?\n'@/y
const OPENING = new RegExp(DOUBLE, 'y')
const OPENING_BLOCK = /@"[ \t]*\r?\n/y
const CLOSING_BLOCK = /\r?\n"@/y
const LITERAL = /[^`$"\u201c-\u201e\r\n]+|[\r\n]/y
const DOUBLED = new RegExp(`${DOUBLE}(${DOUBLE})`, 'y')
/** Letters of any script belong to a name, so a Chinese text right after it does too. */
const VARIABLE =
  /\$(?:(?:([\p{L}\p{N}_]+):(?=[\p{L}\p{N}_]))?([\p{L}\p{N}_]+|[$?^])|\{(?:(\w+):)?([^}]+)\})/uy

const ESCAPES = { 0: '\0', a: '\x07', b: '\b', f: '\f', n: '\n', r: '\r', t: '\t', v: '\v' }

/** Reads a text, or nothing where none begins. @param {import('./parser.cjs').Parser} code */
function readText(code) {
  const block = code.take(PLAIN_BLOCK)
  if (block) return { kind: 'literal', value: block[1] }
  const plain = code.take(PLAIN)
  // Of a doubled quote the second one stays.
  if (plain) {
    const value = plain[1].replace(new RegExp(`${SINGLE}(${SINGLE})`, 'g'), '$1')
    return { kind: 'literal', value }
  }
  const opened = code.at
  if (code.match(new RegExp(SINGLE, 'y'))) failUnclosed(opened)
  const closing = code.take(OPENING_BLOCK)
    ? CLOSING_BLOCK
    : code.take(OPENING)
      ? OPENING
      : undefined
  return closing && readParts(code, closing, opened)
}

function readParts(code, closing, opened) {
  const parts = []
  while (true) {
    const doubled = closing === OPENING && code.take(DOUBLED)
    if (doubled) parts.push(doubled[1])
    else if (code.take(closing)) break
    else if (code.isAtEnd) failUnclosed(opened)
    else parts.push(readPart(code) ?? code.text[code.at++])
  }
  return { kind: 'text', parts }
}

/** A piece of a text that is worked out when the script runs. */
function readPart(code) {
  const escaped = code.take(/`([\s\S])/y)
  if (escaped) return ESCAPES[escaped[1]] ?? escaped[1].replace(/[\r\n]/, '')
  if (code.is('$(')) return code.subExpression()
  return readVariable(code, true) ?? code.take(LITERAL)?.[0]
}

/** @param {import('./parser.cjs').Parser} code */
function readVariable(code, isInText = false) {
  const start = code.at
  const found = code.take(VARIABLE)
  if (!found) return
  const [, scope, name, otherScope, bracedName] = found
  if (isInText && name && !scope && code.is(':') && !code.is('::')) {
    const texts = {
      'en-US':
        "Variable reference is not valid. ':' was not followed by a valid variable name character.",
      'zh-CN': '变量引用无效。“:”后面的变量名称字符无效。',
    }
    throw new ParseError(texts, 'InvalidVariableReferenceWithDrive', start)
  }
  return {
    kind: 'variable',
    scope: (scope ?? otherScope)?.toLowerCase(),
    name: (name ?? bracedName).toLowerCase(),
  }
}

/** @returns {never} */
function failUnclosed(opened) {
  const texts = {
    'en-US': 'The string is missing the terminator.',
    'zh-CN': '字符串缺少终止符。',
  }
  throw new ParseError(texts, 'TerminatorExpectedAtEndOfString', opened)
}

module.exports = { readText, readVariable }

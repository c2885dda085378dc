// The text of a PowerShell script while it is read. What a sign means depends on where it stands, so
// there are no tokens: the readers look at the text itself.

/** A fault that keeps the whole script from starting. */
class ParseError extends Error {
  /** @param {{ 'en-US': string, 'zh-CN'?: string }} texts @param {string} id @param {number} at */
  constructor(texts, id, at) {
    super(texts['en-US'])
    this.texts = texts
    this.id = id
    this.at = at
  }
}

/** Typographic quotes and dashes count like the plain ones. */
const SINGLE = "['\\u2018-\\u201b]"
const DOUBLE = '["\\u201c-\\u201e]'
const DASH = '[-\\u2013-\\u2015]'

const BLANKS = /(?:[ \t\u00a0]|`\r?\n|<#[\s\S]*?#>|#[^\r\n]*)*/y
const BLANKS_AND_LINES = /(?:[\s;]|`\r?\n|<#[\s\S]*?#>|#[^\r\n]*)*/y
const LINES = /(?:\s|`\r?\n|<#[\s\S]*?#>|#[^\r\n]*)*/y

class Source {
  /** @param {string} text */
  constructor(text) {
    this.text = text
    this.at = 0
  }

  get isAtEnd() {
    return this.at >= this.text.length
  }

  /** @param {RegExp} pattern sticky */
  match(pattern) {
    pattern.lastIndex = this.at
    return pattern.exec(this.text)
  }

  /** @param {RegExp} pattern sticky */
  take(pattern) {
    const found = this.match(pattern)
    if (found) this.at = pattern.lastIndex
    return found
  }

  /** @param {string} sign */
  is(sign) {
    return this.text.startsWith(sign, this.at)
  }

  /** @param {string} sign */
  takeSign(sign) {
    if (!this.is(sign)) return false
    this.at += sign.length
    return true
  }

  /** Blanks and comments of the same line. */
  skipBlanks() {
    this.take(BLANKS)
  }

  /** Also the ends of lines. */
  skipLines() {
    this.take(LINES)
  }

  /** Also the ends of statements. */
  skipToStatement() {
    this.take(BLANKS_AND_LINES)
  }

  /** @param {string} sign @param {number} opened where its partner stands */
  expectClosing(sign, opened) {
    this.skipLines()
    if (this.takeSign(sign)) return
    const texts = {
      'en-US': `Missing closing '${sign}' in expression or statement block.`,
      'zh-CN': `表达式或语句块中缺少右“${sign}”。`,
    }
    if (this.isAtEnd) throw new ParseError(texts, 'MissingEnd', opened)
    this.failAtToken()
  }

  /** @returns {never} */
  failAtToken() {
    const [token] = this.match(/[\w$]+|[\s\S]|$/y)
    const texts = {
      'en-US': `Unexpected token '${token}' in expression or statement.`,
      'zh-CN': `表达式或语句中包含意外的标记“${token}”。`,
    }
    throw new ParseError(texts, 'UnexpectedToken', this.at)
  }
}

module.exports = { DASH, DOUBLE, ParseError, SINGLE, Source }

// Reads commands with their arguments, where a bare word is a text.
const { NotSimulated } = require('../not-simulated.cjs')
const { Expressions } = require('./expressions.cjs')
const { DASH } = require('./source.cjs')
const { readText } = require('./texts.cjs')

/**
 * A step that begins like this is an expression: a quote, a variable, a bracket, a number or an
 * operator before its operand. Anything else is read as a command's name.
 */
const EXPRESSION = new RegExp(
  `[$"'(\\[\\u2018-\\u201e,!]|@[({"']|\\.?\\d|\\{|[-+]+[\\d$(]|${DASH}(?:not|split|join|bnot)\\b`,
  'iy',
)
/**
 * The second group holds the colon, by which part tells `-Name:value` from a plain `-Name`.
 */
const PARAMETER = new RegExp(`${DASH}([a-z_]\\w*)(:?)`, 'iy')
const END_OF_COMMAND = /[\r\n;|)}]|$/y
/**
 * A $ belongs to the word only when no name or opening bracket follows it; otherwise it starts a
 * variable or sub-expression.
 */
const BARE = /(?:[^\s;|(){},"'`&<>$@\u2018-\u201e]|\$(?![\w({]))+/y
const REDIRECTION = /[1-6*]?>(?:\s*\$null|&1)?/y

class Commands extends Expressions {
  step() {
    const start = this.at
    if (this.match(EXPRESSION)) {
      const node = this.expression()
      this.skipBlanks()
      return { kind: 'expression', node, start }
    }
    const isCalled = this.take(/&[ \t]*/y)
    // After & the name may be any argument, such as a variable or a quoted text; without it only a
    // bare word will do.
    const name = isCalled
      ? this.argument()
      : { kind: 'literal', value: this.take(BARE)?.[0] ?? this.failAtToken() }
    const parts = []
    let errorsGo
    this.skipBlanks()
    while (!this.match(END_OF_COMMAND)) {
      // Tried before the arguments, because the 2 of `2>$null` would otherwise be read as a value.
      const redirection = this.take(REDIRECTION)
      if (redirection) errorsGo = checkRedirection(redirection[0])
      else parts.push(this.part())
      this.skipBlanks()
    }
    return { kind: 'command', name, parts, isSilenced: Boolean(errorsGo), start, end: this.at }
  }

  /** A parameter's name, perhaps with its value, or a value. */
  part() {
    const found = this.take(PARAMETER)
    if (!found) return { value: this.argumentList() }
    // In `-Name value` the value stays a part of its own, since the syntax alone does not tell
    // whether the parameter is a switch.
    if (!found[2]) return { name: found[1] }
    this.skipBlanks()
    return { name: found[1], value: this.argumentList() }
  }

  argumentList() {
    const items = [this.argument()]
    this.skipBlanks()
    while (this.takeSign(',')) {
      this.skipLines()
      items.push(this.argument())
      this.skipBlanks()
    }
    return items.length === 1 ? items[0] : { kind: 'list', items }
  }

  /** In a command a bare word is a text. */
  argument() {
    const splat = this.take(/@([\p{L}_][\p{L}\p{N}_]*)/uy)
    if (splat) return { kind: 'splat', name: splat[1].toLowerCase() }
    const text = readText(this)
    if (text) return text
    if (this.match(/[$({]|@[({]/y)) {
      const found = this.members(this.primary())
      // A word that touches the value, as in `$folder/file`, would be joined to it in PowerShell
      // and must not become a second argument.
      if (this.match(BARE))
        throw new NotSimulated('an argument of several pieces (put it into quotes)')
      return found
    }
    const [word] = this.take(BARE) ?? this.failAtToken()
    if (this.match(/[$"'`@]/y)) throw new NotSimulated(`an argument of several pieces, ${word}…`)
    // Only plain decimal numbers turn into numbers: 10 and -1.5 do, while 10kb stays a text.
    return { kind: 'literal', value: /^[-+]?\d+(\.\d+)?$/.test(word) ? Number(word) : word }
  }
}

/** @param {string} redirection */
function checkRedirection(redirection) {
  // Only errors, or all streams, sent to $null pass. The result just has to be truthy, as step
  // makes isSilenced from it.
  if (/^[2*]>\s*\$null$/.test(redirection)) return 'nowhere'
  throw new NotSimulated(`the redirection ${redirection}`)
}

module.exports = { Commands, END_OF_COMMAND }

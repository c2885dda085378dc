/**
 * Builds a tree of plain nodes, told apart by `kind`, from a list of tokens, without working out
 * any value. `expression` goes down through `LEVELS` one step per call until `operand` reads a
 * literal, a group or a path, and wraps what it found on the way back up. `members` then adds what
 * follows a name or a closing parenthesis. The methods share the position `at`, which moves only
 * forwards, so a choice must be made from the next token alone.
 */
const { NotSimulated } = require('../not-simulated.cjs')
const { CompileError } = require('./errors.cjs')

/** From the loosest to the tightest; `Not` and the minus sign stand between them. */
const LEVELS = [
  ['imp'],
  ['eqv'],
  ['xor'],
  ['or'],
  ['and'],
  'not',
  ['=', '<>', '<', '>', '<=', '>=', 'is'],
  ['&'],
  ['+', '-'],
  ['mod'],
  ['\\'],
  ['*', '/'],
  'sign',
  ['^'],
]
const CONSTANTS = { true: true, false: false, null: null, empty: undefined }
/**
 * Words that cannot name a variable. After a dot they are allowed, since `members` does not look
 * here.
 */
const RESERVED = new Set(
  'and byref byval call case class const dim do each else elseif end eqv exit for function if imp in is let loop mod next not on option or preserve private public redim select set sub then to until wend while with xor'.split(
    ' ',
  ),
)

/** Reads expressions from the tokens of a script. */
class Expressions {
  /** @param {import('./tokens.cjs').Token[]} tokens */
  constructor(tokens) {
    this.tokens = tokens
    this.at = 0
  }

  /**
   * Checks no bounds: the list must close with a token of type `end`, which no method here steps
   * over.
   */
  get next() {
    return this.tokens[this.at]
  }

  /** @param {string[]} texts words and signs in lower case */
  is(...texts) {
    // The type is tested too, so a text literal is never mistaken for a word or sign.
    return /name|sign/.test(this.next.type) && texts.includes(this.next.text)
  }

  /** @param {string} text */
  take(text) {
    return this.is(text) ? this.tokens[this.at++] : undefined
  }

  /** @param {string} text */
  expect(text) {
    return this.take(text) ?? this.fail(text.replace(/^./, (first) => first.toUpperCase()))
  }

  /** @param {number | string} what @returns {never} */
  fail(what) {
    throw new CompileError(what, this.next)
  }

  isOwnName() {
    return this.next.type === 'name' && !RESERVED.has(this.next.text)
  }

  name() {
    if (!this.isOwnName()) this.fail(1010)
    // In lower case, so that later lookups do not depend on how the script writes the name.
    return String(this.tokens[this.at++].value).toLowerCase()
  }

  expression(level = 0) {
    const operators = LEVELS[level]
    if (operators === undefined) return this.operand()
    if (operators === 'not' || operators === 'sign') {
      const sign = operators === 'not' ? this.take('not') : (this.take('-') ?? this.take('+'))
      if (!sign) return this.expression(level + 1)
      // Stays on the same level, so `Not Not a` and `- -1` work. The power sign lies deeper, so
      // `-2 ^ 2` is -(2 ^ 2).
      return { kind: 'unary', operator: sign.text, operand: this.expression(level) }
    }
    // The loop groups from the left: `1 - 2 - 3` becomes (1 - 2) - 3. Reading the right side one
    // level deeper keeps it from swallowing the next operator of this level.
    let left = this.expression(level + 1)
    while (this.is(...operators)) {
      const operator = this.tokens[this.at++].text
      // The level below the power sign reads bare operands only, so the minus in `2 ^ -1` has to
      // be taken here.
      const isNegative = operator === '^' && this.take('-')
      const found = this.expression(level + 1)
      const right = isNegative ? { kind: 'unary', operator: '-', operand: found } : found
      left = { kind: 'binary', operator, left, right }
    }
    return left
  }

  operand() {
    const token = this.next
    if (token.type === 'string' || token.type === 'number') {
      this.at++
      return { kind: 'literal', value: token.value }
    }
    if (this.take('(')) {
      const inner = this.expression()
      this.expect(')')
      // The group stays a node of its own: `callProcedure` hands over a variable itself only for
      // the kind `name`, so `(a)` passes a copy.
      return this.members({ kind: 'group', inner })
    }
    // Must come before `path`: `new` is not in `RESERVED` and would pass for a variable.
    if (this.is('new')) throw new NotSimulated('New')
    // Asks for the key, not the value, because `empty` stands for undefined.
    if (Object.hasOwn(CONSTANTS, token.text) && token.type === 'name') {
      this.at++
      return { kind: 'literal', value: CONSTANTS[token.text] }
    }
    if (token.type !== 'name' && !this.is('.')) this.fail(1023)
    return this.path()
  }

  /** A name with what follows it: members, arguments, places in a list. */
  path() {
    if (this.is('.')) return this.members({ kind: 'with' })
    // Read before `name()`, which moves on and gives back lower case only.
    const text = this.next.value
    return this.members({ kind: 'name', name: this.name(), text })
  }

  members(target) {
    let found = target
    while (true) {
      if (this.take('.')) {
        if (this.next.type !== 'name') this.fail(1010)
        found = { kind: 'member', target: found, name: this.tokens[this.at++].value }
      } else if (this.is('(')) {
        const start = this.at++
        // Empty parentheses are caught here, as `list` would make one missing argument of them.
        found = { kind: 'call', target: found, args: this.is(')') ? [] : this.list(), start }
        this.expect(')')
      } else return found
    }
  }

  /** Arguments; one may be left out between two commas. */
  list() {
    const args = []
    do {
      const isLeftOut = this.is(',', ')') || this.next.type === 'end'
      args.push(isLeftOut ? { kind: 'missing' } : this.expression())
    } while (this.take(','))
    return args
  }
}

module.exports = { Expressions }

// Reads expressions, in the order of PowerShell's operators from the loosest to the tightest.
const { NotSimulated } = require('../not-simulated.cjs')
const { DASH, Source } = require('./source.cjs')
const { readText, readVariable } = require('./texts.cjs')

/**
 * The captured name keeps a leading c or i, so `-ceq` arrives as ceq. The \b makes `-is` fail on
 * `-isnot`, which then matches as a whole.
 */
const words = (names) => new RegExp(`${DASH}([ci]?(?:${names}))\\b`, 'iy')
/**
 * The position is the level of binding, so moving an entry changes how scripts are read.
 */
const LEVELS = [
  words('and|or|xor'),
  words('band|bor|bxor'),
  words(
    'eq|ne|gt|lt|ge|le|like|notlike|match|notmatch|contains|notcontains|in|notin|replace|split|join|is|isnot|as',
  ),
  new RegExp(`(\\+(?![+=])|${DASH}(?![-=a-z\\u2013]))`, 'iy'),
  /([*/%])(?!=)/y,
  words('f'),
  /(\.\.)/y,
]
/**
 * A point followed by another point is no decimal point, so `1..3` is read as 1, the range
 * operator and 3.
 */
const NUMBER = /(0x[\da-f]+|(?:\d+(?:\.(?!\.)\d*)?|\.\d+)(?:e[-+]?\d+)?)(kb|mb|gb|[ld])?(?![\w])/iy
/**
 * One of four groups is filled. A single + or - counts only directly before a digit, a point, $ or
 * an opening bracket.
 */
const UNARY = new RegExp(
  `(?:(!)|${DASH}(not|bnot|split|join)\\b|(\\+\\+|--)|([-+])(?=[\\d.$([]))`,
  'iy',
)
const UNITS = { kb: 1024, mb: 1024 ** 2, gb: 1024 ** 3 }
const TYPE = /\[([\w.]+(?:\[\])?)\]/y

class Expressions extends Source {
  /** @param {number} [level] @param {'list' | 'unary'} [last] an argument of a method is no list */
  expression(level = 0, last = 'list') {
    const operator = LEVELS[level]
    // Past the tightest operator come the operands: a list with commas, or a single value.
    if (!operator) return this[last]()
    let left = this.expression(level + 1, last)
    while (true) {
      this.skipBlanks()
      const found = this.take(operator)
      if (!found) return left
      this.skipLines()
      const right = this.expression(level + 1, last)
      // What was read so far becomes the left side, so equal operators group from the left: `10 -
      // 3 - 2` is (10 - 3) - 2, or 5.
      left = { kind: 'binary', operator: found[1].toLowerCase(), left, right }
    }
  }

  /** The comma binds tighter than any calculation. */
  list() {
    this.skipBlanks()
    // A leading comma makes a list even of one value: `,5` is a list that holds 5.
    if (this.takeSign(',')) return { kind: 'list', items: [this.list()] }
    const items = [this.unary()]
    while (true) {
      this.skipBlanks()
      if (!this.takeSign(',')) break
      this.skipLines()
      items.push(this.unary())
    }
    return items.length === 1 ? items[0] : { kind: 'list', items }
  }

  unary() {
    this.skipBlanks()
    const sign = this.take(UNARY)
    if (sign) {
      const operator = (sign[1] ?? sign[2] ?? sign[3] ?? sign[4]).toLowerCase()
      if (sign[3]) throw new NotSimulated(`${operator} before a variable`)
      // The operand is another unary, so signs can be stacked, and `-not $a -eq $b` negates `$a`
      // before it compares.
      return { kind: 'unary', operator: operator === '!' ? 'not' : operator, operand: this.unary() }
    }
    const start = this.at
    const type = this.take(TYPE)
    if (!type) return this.members(this.primary())
    // A type in brackets has three readings: with :: it owns a static member, before an operand it
    // is a cast, and otherwise it stands for itself, as after `-is`.
    if (this.is('::')) return this.members({ kind: 'type', name: type[1] })
    this.skipBlanks()
    const isOperand = this.match(/["'$@([{\d.\u2018-\u201e+-]/y)
    if (!isOperand) return { kind: 'type', name: type[1] }
    return { kind: 'cast', type: type[1].toLowerCase(), operand: this.unary(), start }
  }

  primary() {
    const found = readText(this) ?? readVariable(this) ?? this.number()
    if (found) return found
    // Kept so that a missing closing bracket can be traced to the place where it was opened.
    const opened = this.at
    if (this.is('$(')) return this.subExpression()
    if (this.takeSign('@(')) {
      return { kind: 'array', statements: this.statementsUntil(')', opened) }
    }
    if (this.takeSign('@{')) return this.hashtable(opened)
    if (this.takeSign('{')) return this.scriptBlock(opened)
    if (!this.takeSign('(')) this.failAtToken()
    this.skipLines()
    // Brackets hold a pipeline and not just an expression, so `(Get-Date).Year` can be read.
    const statement = this.pipeline()
    this.expectClosing(')', opened)
    return { kind: 'paren', statement }
  }

  number() {
    const found = this.take(NUMBER)
    // A size suffix multiplies: 1.5kb is 1536. The suffixes l and d have no entry in UNITS and
    // leave the number as it is.
    if (found)
      return { kind: 'literal', value: Number(found[1]) * (UNITS[found[2]?.toLowerCase()] ?? 1) }
  }

  subExpression() {
    const opened = this.at
    this.at += 2
    return { kind: 'sub', statements: this.statementsUntil(')', opened) }
  }

  /** What follows a value without a blank: members, calls, places. */
  members(target) {
    let found = target
    while (true) {
      const start = this.at
      const isStatic = this.takeSign('::')
      // The point needs a name, a variable or a quote right after it, which leaves the two points
      // of a range alone.
      if (isStatic || this.take(/\.(?=[\p{L}_$"'])/uy)) {
        const name = this.take(/[\p{L}_][\p{L}\p{N}_]*/uy)?.[0]
        const named = name ? { kind: 'literal', value: name } : this.primary()
        // The bracket has to follow at once. Without it args stays undefined, which evaluate takes
        // as reading a property.
        const args = this.takeSign('(') ? this.callArguments(start) : undefined
        found = { kind: 'member', target: found, name: named, args, isStatic, start }
      } else if (this.takeSign('[')) {
        const index = this.expression()
        this.expectClosing(']', start)
        found = { kind: 'index', target: found, index }
      } else if (this.is('++') || this.is('--')) {
        const operator = this.text[this.at]
        this.at += 2
        const one = { kind: 'literal', value: 1 }
        const value = { kind: 'binary', operator, left: found, right: one }
        // `$i++` is rewritten as `$i = $i + 1`, with the same node as target and left side, so an
        // index in it is worked out twice. Nothing can follow it, hence the return.
        return { kind: 'increment', assignment: { kind: 'assign', target: found, value } }
      } else return found
    }
  }

  callArguments(opened) {
    const args = []
    this.skipLines()
    while (!this.is(')')) {
      // Read without lists, so the comma in `Replace('a', 'b')` separates two arguments instead of
      // making one list.
      args.push(this.expression(0, 'unary'))
      this.skipLines()
      if (!this.takeSign(',')) break
      this.skipLines()
    }
    this.expectClosing(')', opened)
    return args
  }

  hashtable(opened) {
    const entries = []
    this.skipToStatement()
    // The end of the text stops the loop too, so an unclosed table reaches expectClosing and does
    // not go round for ever.
    while (!this.is('}') && !this.isAtEnd) {
      // A bare word is a text as a key; quoted texts, numbers and variables are read as values.
      const word = this.take(/[\p{L}_][\p{L}\p{N}_-]*/uy)
      const key = word ? { kind: 'literal', value: word[0] } : this.unary()
      this.skipBlanks()
      if (!this.takeSign('=')) this.failAtToken()
      this.skipLines()
      // The value is a statement, so a command may stand there without brackets.
      entries.push({ key, value: this.statement() })
      this.skipToStatement()
    }
    this.expectClosing('}', opened)
    return { kind: 'hashtable', entries }
  }
}

module.exports = { Expressions }

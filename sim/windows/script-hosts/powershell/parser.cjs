// Reads a script: its statements, blocks and pipelines.
const { Commands, END_OF_COMMAND } = require('./commands.cjs')
const { ParseError } = require('./source.cjs')
const { STATEMENTS } = require('./statement-readers.cjs')
const { readVariable } = require('./texts.cjs')

/**
 * The lookahead refuses a word that goes on with a hyphen, so ForEach-Object is read as a command
 * and not as the statement foreach.
 */
const KEYWORD = /([a-z]+)(?![\w-])/iy
const ASSIGNMENT = /([-+*/%]?)=/y

/**
 * The readers call each other and share one position, this.at: statement goes to a reader in
 * STATEMENTS or to pipeline, and those come back here for blocks, conditions and nested
 * statements.
 */
class Parser extends Commands {
  script() {
    const statements = this.statementsUntil('', 0)
    return { kind: 'block', statements }
  }

  /**
   * Reads up to the closing sign and past it; an empty sign means up to the end of the text.
   * `opened` is where a missing partner is reported.
   */
  statementsUntil(sign, opened) {
    const statements = []
    this.skipToStatement()
    while (!this.isAtEnd && !(sign && this.is(sign))) {
      const start = this.at
      statements.push({ ...this.statement(), start, end: this.at })
      this.skipBlanks()
      // Only looks at the separator; skipToStatement then consumes it.
      if (!this.match(/[\r\n;]|$/y) && !(sign && this.is(sign))) this.failAtSeparator()
      this.skipToStatement()
    }
    if (sign) this.expectClosing(sign, opened)
    return statements
  }

  /** @returns {never} */
  failAtSeparator() {
    const found = this.match(/&&|\|\|/y)
    if (!found) this.failAtToken()
    const texts = {
      'en-US': `The token '${found[0]}' is not a valid statement separator in this version.`,
      'zh-CN': `标记“${found[0]}”不是此版本中的有效语句分隔符。`,
    }
    throw new ParseError(texts, 'InvalidEndOfLine', this.at)
  }

  statement() {
    const start = this.at
    // The word is matched, not taken: if it starts no statement, pipeline must read it again from
    // its first letter.
    const word = this.match(KEYWORD)?.[1].toLowerCase()
    const read = word && Object.hasOwn(STATEMENTS, word) ? STATEMENTS[word] : undefined
    if (!read) return this.pipeline()
    this.at += word.length
    this.skipBlanks()
    return { ...read(this), start }
  }

  block() {
    this.skipLines()
    const opened = this.at
    if (!this.takeSign('{')) this.failAtToken()
    return this.statementsUntil('}', opened)
  }

  condition() {
    const opened = this.at
    if (!this.takeSign('(')) this.failAtToken()
    this.skipLines()
    const found = this.pipeline()
    this.expectClosing(')', opened)
    return found
  }

  scriptBlock(opened) {
    this.skipToStatement()
    const parameters = this.take(/param(?=\s*\()/iy) ? this.parameters() : []
    const statements = this.statementsUntil('}', opened)
    // `opened` is the index of the opening brace and this.at stands behind the closing one, so '{
    // $_ }' at 0 ends at 6 and slice(1, 5) gives ' $_ '.
    const text = this.text.slice(opened + 1, this.at - 1)
    return { kind: 'scriptBlock', parameters, statements, text }
  }

  parameters() {
    this.skipLines()
    const opened = this.at
    const found = []
    if (!this.takeSign('(')) return found
    this.skipLines()
    while (!this.is(')')) {
      // Types and attributes before the variable are read and dropped; only the name and the
      // default are kept.
      this.take(/(?:\[[^\]]*\]\s*)+/y)
      const variable = readVariable(this) ?? this.failAtToken()
      this.skipLines()
      // Without a default this stays undefined, and Run.call then gives null for a missing
      // argument.
      const standard = this.takeSign('=') ? this.expression(0, 'unary') : undefined
      found.push({ name: variable.name, standard })
      this.skipLines()
      if (!this.takeSign(',')) break
      this.skipLines()
    }
    this.expectClosing(')', opened)
    return found
  }

  /** A command or expression, what it hands on to, or the value of a variable. */
  pipeline() {
    const start = this.at
    const steps = [this.step()]
    const assignment = steps[0].kind === 'expression' && this.take(ASSIGNMENT)
    if (assignment) {
      this.skipLines()
      // The value is a whole statement, so `$a = if ...` works, and `$a = $b = 1` nests to the
      // right.
      const value = this.statement()
      return { kind: 'assign', target: steps[0].node, operator: assignment[1], value, start }
    }
    this.skipBlanks()
    // A double bar is left standing, so that statementsUntil reports it as a wrong separator.
    while (this.is('|') && !this.is('||')) {
      this.at++
      this.skipLines()
      const next = this.step()
      if (next.kind === 'expression') this.failOnExpression(start)
      steps.push(next)
      this.skipBlanks()
    }
    return { kind: 'pipeline', steps, start, end: this.at }
  }

  optionalPipeline() {
    // Lets return, throw and exit stand alone, with undefined as their value.
    return this.match(END_OF_COMMAND) ? undefined : this.pipeline()
  }

  /** @returns {never} */
  failOnExpression(at) {
    const texts = {
      'en-US': 'Expressions are only allowed as the first element of a pipeline.',
      'zh-CN': '只允许将表达式作为管道的第一个元素。',
    }
    throw new ParseError(texts, 'ExpressionsMustBeFirstInPipeline', at)
  }
}

/** @param {string} text */
const parseScript = (text) => new Parser(text).script()

module.exports = { ParseError, parseScript }

const { Expressions } = require('./expressions.cjs')
const { READERS } = require('./statement-readers.cjs')
const { tokenize } = require('./tokens.cjs')

/** Reads the statements of a script. */
class Statements extends Expressions {
  constructor(tokens) {
    super(tokens)
    this.isExplicit = false
    this.procedures = new Map()
    /** the variables that the script or the procedure being read declares */
    this.declared = new Set()
  }

  script() {
    const body = this.block()
    if (this.next !== this.tokens.at(-1)) this.fail(1024)
    const { isExplicit, procedures, declared } = this
    return { body, isExplicit, procedures, declared }
  }

  /** Statements up to a word that ends them, which stays. */
  block(...ends) {
    const statements = []
    while (true) {
      while (this.next.type === 'end' && this.next !== this.tokens.at(-1)) this.at++
      if (this.next === this.tokens.at(-1) || this.is(...ends)) return statements
      statements.push(this.statement())
      if (this.next.type !== 'end') this.fail(1025)
    }
  }

  statement() {
    const { line, column, text, type } = this.next
    const read = type === 'name' && Object.hasOwn(READERS, text) ? READERS[text] : undefined
    if (!read) return { ...this.assignmentOrCall(), line, column }
    this.at++
    return { ...read(this), line, column }
  }

  assignmentOrCall() {
    if (!this.isOwnName() && !this.is('.')) this.fail(1024)
    const target = this.path()
    if (this.take('=')) return { kind: 'assign', target, value: this.expression() }
    if (this.next.type === 'end' || this.is('else')) {
      // `f (a)` hands over one value; several in brackets are a fault that beginners know well.
      if (target.kind === 'call' && target.args.length > 1) this.fail(1044)
      if (target.kind === 'call' && target.args.length === 1) {
        target.args = target.args.map((inner) => ({ kind: 'group', inner }))
      }
      return { kind: 'run', call: target }
    }
    // In `f (a) & b` the bracket only begins the first argument.
    const isCall = target.kind === 'call'
    if (isCall) this.at = target.start
    const call = { kind: 'call', target: isCall ? target.target : target, args: this.list() }
    return { kind: 'run', call }
  }

  /** The words after `End`. */
  end(word) {
    this.expect('end')
    this.expect(word)
  }

  isAtLineEnd() {
    return this.next.type === 'end' && this.next.text !== ':'
  }
}

/** @param {string} source */
const parseScript = (source) => new Statements(tokenize(source)).script()

module.exports = { parseScript }

// Works out the expressions of a script.
const { NotSimulated } = require('../not-simulated.cjs')
const { PsError } = require('./errors.cjs')
const { applyBinary, toNumber } = require('./operators.cjs')
const { castTo } = require('./casts.cjs')
const { getMember } = require('./members.cjs')
const { callMember, useStatic } = require('./static-members.cjs')
const { Hashtable, isTrue, itemsOf, ScriptBlock, toText } = require('./values.cjs')

/** A variable and where it is set, from the innermost scope outwards. */
class Scope {
  /** @param {Scope} [outer] */
  constructor(outer, variables = {}) {
    this.outer = outer
    this.variables = new Map(Object.entries(variables))
  }

  /** @param {string} name @returns {unknown} */
  get(name) {
    // Asks has and not the value, so a variable set to null still hides an outer one of the same
    // name. A name set nowhere reads as null.
    return this.variables.has(name) ? this.variables.get(name) : (this.outer?.get(name) ?? null)
  }

  /** Does something while `$_` is this item. */
  withItem(item, act) {
    // The former item is put back even when act throws, so that a block inside another block does
    // not change the outer `$_`.
    const before = this.variables.get('_')
    this.variables.set('_', item)
    try {
      return act()
    } finally {
      this.variables.set('_', before)
    }
  }

  get outermost() {
    // Both `$global:` and `$script:` end up here, in the one scope that has no outer scope.
    return this.outer ? this.outer.outermost : this
  }
}

/** Several things that a pipeline gives are a list, one stands for itself. */
const collapse = (found) => (found.length > 1 ? found : (found[0] ?? null))

/** @param {any} run @param {any} node @param {Scope} scope @returns {any} */
const evaluate = (run, node, scope) => KINDS[node.kind](run, node, scope)

/**
 * One entry for each kind of expression node. assign also uses these keys to tell expressions from
 * statements, so a statement's kind must not be added here.
 */
const KINDS = {
  literal: (_run, { value }) => value,
  text: (run, { parts }, scope) =>
    parts
      .map((part) => (typeof part === 'string' ? part : toText(evaluate(run, part, scope))))
      .join(''),
  variable: (run, { scope: where, name }, scope) => {
    if (where === 'env') {
      // Environment names ignore letter case. Only the stored key is lower-cased, so the
      // variable's name has to arrive in lower case.
      const key = Object.keys(run.environment).find((one) => one.toLowerCase() === name)
      return key ? run.environment[key] : null
    }
    if (name === '?') return run.succeeded
    return (where === 'global' || where === 'script' ? scope.outermost : scope).get(name)
  },
  list: (run, { items }, scope) => items.map((item) => evaluate(run, item, scope)),
  // Stays a list whatever comes out: `@(5)` is a list of one, while `$(5)` in the next entry is
  // the number 5.
  array: (run, { statements }, scope) => run.collect(statements, scope),
  sub: (run, { statements }, scope) => collapse(run.collect(statements, scope)),
  paren: (run, { statement }, scope) => resultOf(run, statement, scope),
  // The block is only wrapped here and runs when something invokes it.
  scriptBlock: (_run, node) => new ScriptBlock(node),
  hashtable: (run, { entries }, scope) => {
    const table = new Hashtable()
    for (const { key, value } of entries) {
      // A value is a whole statement and may be a command, hence resultOf; the key is a plain
      // expression.
      table.set(evaluate(run, key, scope), resultOf(run, value, scope))
    }
    return table
  },
  type: (_run, { name }) => {
    throw new NotSimulated(`the type [${name}] as a value`)
  },
  cast: (run, { type, operand }, scope) => castTo(type, evaluate(run, operand, scope)),
  // void drops the new number, so `$i++` puts nothing out.
  increment: (run, { assignment }, scope) => void assign(run, assignment, scope),
  unary: (run, { operator, operand }, scope) => {
    const value = evaluate(run, operand, scope)
    if (operator === 'not') return !isTrue(value)
    // Without a left side the items are joined with nothing between them: `-join ('a','b')` gives
    // ab.
    if (operator === 'join') return itemsOf(value).map(toText).join('')
    // Trimming first avoids empty pieces at the ends: " a  b " gives a and b.
    if (operator === 'split') return toText(value).trim().split(/\s+/)
    // What is left after - and + is bnot, which flips the bits: 5 becomes -6.
    return operator === '-'
      ? -toNumber(value)
      : operator === '+'
        ? toNumber(value)
        : ~toNumber(value)
  },
  binary: (run, { operator, left, right }, scope) => {
    const first = evaluate(run, left, scope)
    // The second side is looked at only when it matters.
    if (operator === 'and') return isTrue(first) && isTrue(evaluate(run, right, scope))
    if (operator === 'or') return isTrue(first) || isTrue(evaluate(run, right, scope))
    return applyBinary(operator, first, evaluate(run, right, scope))
  },
  member: (run, { target, name, args, isStatic }, scope) => {
    const member = toText(evaluate(run, name, scope))
    // Undefined means that a property is read, while an empty list means a call without arguments.
    const values = args?.map((arg) => evaluate(run, arg, scope))
    // Has to come before the target is evaluated, because a type node on its own throws.
    if (isStatic && target.kind === 'type') return useStatic(run, target.name, member, values)
    const value = evaluate(run, target, scope)
    return values ? callMember(run, value, member, values) : getMember(value, member)
  },
  index: (run, { target, index }, scope) => {
    const [value, at] = [target, index].map((one) => evaluate(run, one, scope))
    // Goes before toNumber, since a table's key may be any text.
    if (value instanceof Hashtable) return value.get(at)
    if (value === null) {
      throw new PsError(
        { 'en-US': 'Cannot index into a null array.', 'zh-CN': '无法对 Null 数组进行索引。' },
        { id: 'NullArray' },
      )
    }
    // A negative place counts from the end, so -1 is the last item; a place outside the list gives
    // null.
    return (typeof value === 'string' ? value : itemsOf(value)).at(toNumber(at)) ?? null
  },
}

/** The value of a statement: an expression stays what it is, a list of one too. */
function resultOf(run, statement, scope) {
  const [first, ...others] = statement.steps ?? []
  // A lone expression skips run.collect, which would take a list apart, so `(,5)` remains a list
  // of one.
  if (first?.kind === 'expression' && others.length === 0) return evaluate(run, first.node, scope)
  if (statement.kind === 'assign') return assign(run, statement, scope)
  return collapse(run.collect([statement], scope))
}

/** @returns {unknown} the value */
function assign(run, { target, operator, value }, scope) {
  // The parser hands over either an expression node, as for `$i++`, or a whole statement, and each
  // has its own way to a value.
  const isExpression = Object.hasOwn(KINDS, value.kind)
  const given = (isExpression ? evaluate : resultOf)(run, value, scope)
  // Needed only for the likes of `+=`: with `$x` at 3, `$x += 2` takes the old 3 and the given 2
  // and stores 5. The right side is worked out before the old value is read.
  const old = operator ? evaluate(run, target, scope) : undefined
  const result = operator ? applyBinary(operator, old, given) : given
  // In `[int]$x = '5'` the target itself is a cast: the value is converted and the variable inside
  // it is set.
  if (target.kind === 'cast')
    return assignTo(run, target.operand, castTo(target.type, result), scope)
  return assignTo(run, target, result, scope)
}

function assignTo(run, target, value, scope) {
  const { kind, name } = target
  // Environment variables hold text only, so a number is turned into text here.
  if (kind === 'variable' && target.scope === 'env') run.environment[name] = toText(value)
  else if (kind === 'variable') {
    const isOuter = target.scope === 'global' || target.scope === 'script'
    // A plain name is set in the present scope, even when an outer one has a variable of that
    // name; the outer one keeps its value.
    const owner = isOuter ? scope.outermost : scope
    owner.variables.set(name, value)
  } else if (kind === 'member' && target.isStatic) {
    run.setStatic(target.target.name, evaluate(run, name, scope), value)
  } else {
    const isPlace = kind === 'member' || kind === 'index'
    const owner = isPlace && evaluate(run, target.target, scope)
    // Only tables can be changed by member or place. An owner of another kind stops the run
    // instead of being left silently unchanged.
    if (!(owner instanceof Hashtable)) throw new NotSimulated('this assignment')
    // A member node carries its key as name, an index node as index.
    owner.set(evaluate(run, name ?? target.index, scope), value)
  }
  return value
}

module.exports = { assign, collapse, evaluate, Scope, resultOf }

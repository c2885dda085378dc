// The statements that begin with a word of their own. `code` stands right behind that word.
const { NotSimulated } = require('../not-simulated.cjs')
const { CompileError } = require('./errors.cjs')

/**
 * The keys are lower case, as `statement()` looks a word up by its token text and steps past it
 * before it calls the reader. The node that a reader returns gets the line and column of that word
 * there. Blocks nest because readers call `code.block` again.
 */
const READERS = {
  option: (code) => {
    code.expect('explicit')
    code.isExplicit = true
    return { kind: 'nothing' }
  },
  dim: declaration,
  private: declaration,
  public: declaration,
  // Counts as a declaration too, so the name joins `declared`. `ReDim Preserve a(5)` gives the
  // name, the size expression 5 and `isKept` true.
  redim: (code) => {
    const isKept = Boolean(code.take('preserve'))
    const name = code.name()
    code.declared.add(name)
    code.expect('(')
    const sizes = code.list()
    code.expect(')')
    if (sizes.length > 1) throw new NotSimulated('a list of several dimensions')
    return { kind: 'resize', name, size: sizes[0], isKept }
  },
  const: (code) => {
    const name = code.name()
    code.declared.add(name)
    code.expect('=')
    return { kind: 'assign', target: { kind: 'name', name }, value: code.expression() }
  },
  set: (code) => {
    const target = code.path()
    code.expect('=')
    return { kind: 'assign', target, value: code.expression(), isObject: true }
  },
  let: (code) => code.assignmentOrCall(),
  call: (code) => ({ kind: 'run', call: code.path() }),
  on: (code) => {
    code.expect('error')
    if (code.take('resume')) {
      code.expect('next')
      return { kind: 'onError', isSkipped: true }
    }
    code.expect('goto')
    // Only the number 0 may follow `GoTo`. It is checked by its value and stepped over by hand, as
    // it is no word that `expect` could take.
    if (code.next.value !== 0) code.fail(1002)
    code.at++
    return { kind: 'onError', isSkipped: false }
  },
  if: (code) => {
    const branches = [branch(code)]
    // What follows `Then` decides the form: a line end opens a block, anything else, even a colon,
    // is the form on one line. `code.block` leaves its end word in place, which is why the loop
    // below can still take `ElseIf`.
    if (!code.isAtLineEnd()) return shortIf(code, branches)
    branches[0].body = code.block('elseif', 'else', 'end')
    while (code.take('elseif')) {
      branches.push({ ...branch(code), body: code.block('elseif', 'else', 'end') })
    }
    const otherwise = code.take('else') ? code.block('end') : []
    code.end('if')
    return { kind: 'if', branches, otherwise }
  },
  for: (code) => {
    if (code.take('each')) {
      const name = code.name()
      code.expect('in')
      const list = code.expression()
      return { kind: 'each', name, list, body: loopBody(code, 'next') }
    }
    const name = code.name()
    code.expect('=')
    const from = code.expression()
    code.expect('to')
    const to = code.expression()
    const step = code.take('step') ? code.expression() : { kind: 'literal', value: 1 }
    return { kind: 'for', name, from, to, step, body: loopBody(code, 'next') }
  },
  while: (code) => {
    const condition = code.expression()
    return { kind: 'loop', before: condition, body: loopBody(code, 'wend') }
  },
  do: (code) => {
    // The condition may stand behind `Do` or behind `Loop`. `Do … Loop Until x` leaves `before`
    // undefined and puts the negated x in `after`.
    const before = loopCondition(code)
    const body = loopBody(code, 'loop')
    return { kind: 'loop', before, body, after: loopCondition(code) }
  },
  select: (code) => {
    code.expect('case')
    const value = code.expression()
    // Moves past the line ends to the first `Case`; what it returns is dropped.
    code.block('case', 'end')
    const cases = []
    while (code.take('case')) {
      // `Case 1, 2` gives two values, while undefined marks `Case Else`.
      const values = code.take('else') ? undefined : code.list()
      cases.push({ values, body: code.block('case', 'end') })
    }
    code.end('select')
    return { kind: 'select', value, cases }
  },
  with: (code) => {
    const target = code.expression()
    const body = code.block('end')
    code.end('with')
    return { kind: 'within', target, body }
  },
  exit: (code) => {
    const kinds = ['for', 'do', 'sub', 'function']
    if (!code.is(...kinds)) code.fail(1002)
    return { kind: 'exit', what: code.tokens[code.at++].text }
  },
  sub: (code) => procedure(code, 'sub'),
  function: (code) => procedure(code, 'function'),
  class: () => refuse('Class'),
  execute: () => refuse('Execute'),
  executeglobal: () => refuse('ExecuteGlobal'),
  randomize: () => refuse('Randomize'),
  erase: () => refuse('Erase'),
}

/** @param {string} what @returns {never} */
function refuse(what) {
  throw new NotSimulated(what)
}

/**
 * `Private` and `Public` may stand before a procedure or constant, which is then read as a
 * statement of its own. `Dim a, b(5), c()` declares three names but lists just b with size 5 and c
 * without a size.
 */
function declaration(code) {
  if (code.is('sub', 'function', 'const')) return code.statement()
  const lists = []
  do {
    const name = code.name()
    code.declared.add(name)
    // `continue` jumps to the loop's condition, so the comma behind a plain variable is still
    // taken.
    if (!code.take('(')) continue
    const size = code.is(')') ? undefined : code.expression()
    code.expect(')')
    lists.push({ name, size })
  } while (code.take(','))
  return { kind: 'lists', lists }
}

function branch(code) {
  const condition = code.expression()
  code.expect('then')
  return { condition, body: [] }
}

/** `If … Then … Else …` on one line. */
function shortIf(code, branches) {
  // A colon is an `end` token that does not end the line, so it is skipped here: `If x Then a : b
  // Else c` gives a and b to the branch and c to `otherwise`.
  const part = () => {
    const statements = []
    while (!code.isAtLineEnd() && !code.is('else', 'end')) {
      if (code.next.type === 'end') code.at++
      else statements.push(code.statement())
    }
    return statements
  }
  branches[0].body = part()
  const otherwise = code.take('else') ? part() : []
  if (code.is('end')) code.end('if')
  return { kind: 'if', branches, otherwise }
}

function loopBody(code, end) {
  const body = code.block(end)
  code.expect(end)
  return body
}

/**
 * Gives undefined when neither word follows.
 */
function loopCondition(code) {
  if (code.take('while')) return code.expression()
  if (code.take('until')) return { kind: 'unary', operator: 'not', operand: code.expression() }
}

function procedure(code, kind) {
  const place = code.next
  const name = code.name()
  // Checked before the body is read, and reported at the name instead of the word `Sub` or
  // `Function`.
  if (code.procedures.has(name)) throw new CompileError(1041, place)
  const parameters = []
  if (code.take('(') && !code.take(')')) {
    do {
      const isCopy = Boolean(code.take('byval'))
      code.take('byref')
      parameters.push({ name: code.name(), isCopy })
    } while (code.take(','))
    code.expect(')')
  }
  // The body collects its declarations in a set of its own; the outer set must come back
  // afterwards, or later variables of the script would count as the procedure's. Parameters are
  // kept apart from both.
  const outer = code.declared
  code.declared = new Set()
  const body = code.block('end')
  code.end(kind)
  code.procedures.set(name, { name, kind, parameters, body, declared: code.declared })
  code.declared = outer
  // The procedure lives in `code.procedures`, so nothing is left to run at the place where it is
  // written.
  return { kind: 'nothing' }
}

module.exports = { READERS }

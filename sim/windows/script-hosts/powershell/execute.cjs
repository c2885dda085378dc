// What each kind of statement does. `emit` takes the objects that it puts out.
const { errorRecord, PsError, thrown } = require('./errors.cjs')
const { assign, evaluate, resultOf } = require('./evaluate.cjs')
const { toNumber } = require('./operators.cjs')
const { isTrue, itemsOf } = require('./values.cjs')

/** Leaves loops, functions or the script. */
class Leave {
  /** @param {'break' | 'continue' | 'return' | 'exit'} what */
  constructor(what, exitCode = 0) {
    // An instance is thrown to unwind the calls. It is no PsError, so a script's catch block does
    // not hold it up.
    this.what = what
    this.exitCode = exitCode
  }
}

const STATEMENTS = {
  pipeline: (run, { steps }, scope, emit) => {
    // Stays undefined for the first step, by which a cmdlet can tell that it has no pipeline, as
    // opposed to an empty one.
    let flow
    for (const step of steps) {
      // The steps are parsed nodes that run again in loops and functions, so a failure from an
      // earlier round has to be cleared.
      step.hasFailed = false
      flow =
        step.kind === 'expression'
          ? itemsOf(evaluate(run, step.node, scope))
          : run.command(step, flow, scope)
    }
    // One failed step is enough to make `$?` false, even when later steps went well.
    run.succeeded = !steps.some(({ hasFailed }) => hasFailed)
    flow.forEach(emit)
  },
  assign: (run, statement, scope) => {
    run.succeeded = true
    assign(run, statement, scope)
  },
  if: (run, { branches, otherwise }, scope, emit) => {
    // The search stops at the first condition that holds, so later conditions are not worked out
    // and have no effects.
    const found = branches.find(({ condition }) => isTrue(resultOf(run, condition, scope)))
    run.statements(found ? found.body : otherwise, scope, emit)
  },
  foreach: (run, { variable, list, body }, scope, emit) => {
    // The list is worked out once, before the first round. The variable lives in the surrounding
    // scope and keeps its last item after the loop.
    loop(itemsOf(resultOf(run, list, scope)), (item) => {
      scope.variables.set(variable.name, item)
      run.statements(body, scope, emit)
    })
  },
  while: (run, { condition, body }, scope, emit) => {
    const rounds = {
      // As a generator the condition is worked out anew before each round, and loop can treat it
      // like a list.
      *[Symbol.iterator]() {
        while (isTrue(resultOf(run, condition, scope))) yield
      },
    }
    loop(rounds, () => run.statements(body, scope, emit))
  },
  try: (run, { body, handler, last }, scope, emit) => {
    try {
      run.tries++
      try {
        run.statements(body, scope, emit)
      } finally {
        // Lowered before the handler runs, so an error in the handler does not count as inside
        // this try.
        run.tries--
      }
    } catch (error) {
      // Only script errors are handled. A Leave passes through, so `return` works inside try, and
      // the finally block still runs.
      if (!(error instanceof PsError) || !handler) throw error
      run.note(error, 'ignore')
      scope.withItem(errorRecord(error, run.say), () => run.statements(handler, scope, emit))
    } finally {
      if (last) run.statements(last, scope, emit)
    }
  },
  function: (run, { name, block }) => {
    run.functions.set(name, { parameters: block.parameters, block })
  },
  throw: (run, { value }, scope) => {
    // A bare `throw` takes the present `$_`, which in a catch block is the caught error's record.
    throw thrown(value ? resultOf(run, value, scope) : scope.get('_'))
  },
  return: (run, { value }, scope, emit) => {
    // The values have to go out first, as the throw below ends the function.
    if (value) itemsOf(resultOf(run, value, scope)).forEach(emit)
    throw new Leave('return')
  },
  exit: (run, { value }, scope) => {
    throw new Leave('exit', value ? toNumber(resultOf(run, value, scope)) : 0)
  },
  leave: (_run, { what }) => {
    throw new Leave(what)
  },
}

/** @param {Iterable<unknown>} rounds @param {(item: unknown) => void} act */
function loop(rounds, act) {
  for (const item of rounds) {
    // The try sits inside the loop, so `continue` ends one round only. A return or exit is thrown
    // on to whoever called.
    try {
      act(item)
    } catch (left) {
      if (!(left instanceof Leave) || !/^(break|continue)$/.test(left.what)) throw left
      if (left.what === 'break') return
    }
  }
}

module.exports = { Leave, STATEMENTS }

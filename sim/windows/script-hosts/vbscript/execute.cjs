// What each kind of statement does. It answers with what `Exit` leaves, if anything.
const { ScriptError } = require('./errors.cjs')
const { callNamed, declare, evaluate, findVariable, indexOf, objectOf } = require('./evaluate.cjs')
const { HostObject } = require('./host-object.cjs')
const { applyBinary } = require('./operators.cjs')
const { holds, toNumber, toWhole } = require('./values.cjs')

/** @returns {string | undefined} what `Exit` leaves */
function runBlock(run, statements, frame) {
  // Checked on entering a block, so a loop without statements in its body also meets the time
  // limit on each turn.
  run.checkTime()
  for (const statement of statements) {
    const act = () => STATEMENTS[statement.kind](run, statement, frame)
    const left = attempt(run, frame, act, undefined, statement)
    // What `Exit` names travels up from block to block until a loop of that kind takes it: `Exit
    // For` within an If leaves the If's block as 'for', and the loop around it turns that into
    // undefined.
    if (left) return left
  }
}

/** Does a step. With `On Error Resume Next` its fault is noted, and `fallback` stands for its value. */
function attempt(run, frame, act, fallback, place) {
  try {
    return act()
  } catch (error) {
    // Quit, the end of time and NotSimulated are no ScriptError, so `On Error Resume Next` cannot
    // hold them up.
    if (!(error instanceof ScriptError)) throw error
    // The innermost statement comes first and its place stays. Conditions and loop bounds give no
    // place, so there the statement around them fills it in.
    error.place ??= place
    // The flag belongs to the frame, so a fault in a procedure that does not skip goes on to the
    // statement that called it.
    if (!frame.isSkipping) throw error
    run.error = error
    return fallback
  }
}

/**
 * By the kind of the statement. A truthy result is taken for what `Exit` leaves, so a step must
 * not return a value of its own.
 */
const STATEMENTS = {
  nothing: () => {},
  run: (run, { call }, frame) => {
    const { kind, target, args } = call
    // Goes past evaluate, which would look for a variable first and declare an unknown name as an
    // empty one. Here an unknown name is fault 13.
    if (kind === 'name') callNamed(run, call, [], frame)
    else if (kind === 'call' && target.kind === 'name') callNamed(run, target, args, frame)
    else evaluate(run, call, frame)
  },
  assign: (run, { target, value, isObject }, frame) => {
    const found = evaluate(run, value, frame)
    if (isObject && !(found instanceof HostObject)) throw new ScriptError(424, value.text ?? '')
    assign(run, target, isObject ? found : plain(found), frame)
  },
  lists: (run, { lists }, frame) => {
    for (const { name, size } of lists) {
      // The size is the highest index: `Dim a(3)` has four places, 0 to 3.
      const length = size ? toWhole(evaluate(run, size, frame)) + 1 : 0
      // Without a size it has no bounds yet, unlike an empty list.
      const list = Object.assign(new Array(length).fill(undefined), { isUnsized: !size })
      findVariable(run, name, frame).value = list
    }
  },
  resize: (run, { name, size, isKept }, frame) => {
    const variable = findVariable(run, name, frame)
    const length = toWhole(evaluate(run, size, frame)) + 1
    const old = isKept && Array.isArray(variable.value) ? variable.value : []
    // Places beyond the old list are empty and those beyond the new length are lost: 1, 2, 3 kept
    // with size 1 gives 1, 2.
    variable.value = Array.from({ length }, (_, at) => old[at])
  },
  onError: (run, { isSkipped }, frame) => {
    frame.isSkipping = isSkipped
    run.error = undefined
  },
  if: (run, { branches, otherwise }, frame) => {
    for (const { condition, body } of branches) {
      if (isTrue(run, condition, frame)) return runBlock(run, body, frame)
    }
    return runBlock(run, otherwise, frame)
  },
  each: (run, { name, list, body }, frame) => {
    const variable = findVariable(run, name, frame) ?? declare(frame, name)
    // The next statement after a faulty list is the first one inside the loop.
    const items = attempt(run, frame, () => iterate(evaluate(run, list, frame)), [variable.value])
    for (const item of items) {
      variable.value = item
      const left = runBlock(run, body, frame)
      if (left) return left === 'for' ? undefined : left
    }
  },
  for: (run, { name, from, to, step, body }, frame) => {
    const variable = findVariable(run, name, frame) ?? declare(frame, name)
    const bounds = () => [from, to, step].map((one) => toNumber(evaluate(run, one, frame)))
    const found = attempt(run, frame, bounds)
    if (found) variable.value = found[0]
    // The direction of the step picks the comparison: 3 To 1 Step -2 runs with 3 and 1 and stops
    // at -1. With faulty bounds `found` is undefined, so the body runs once and fault 92 follows.
    while (!found || (found[2] < 0 ? variable.value >= found[1] : variable.value <= found[1])) {
      const left = runBlock(run, body, frame)
      if (left) return left === 'for' ? undefined : left
      if (!found) throw new ScriptError(92)
      // Reads the variable again, so a body that changes it changes the count.
      variable.value = toNumber(variable.value) + found[2]
    }
  },
  loop: (run, { before, body, after }, frame) => {
    // A missing condition goes on, and so does one whose fault is skipped.
    const goesOn = (condition) => !condition || isTrue(run, condition, frame)
    while (goesOn(before)) {
      const left = runBlock(run, body, frame)
      if (left) return left === 'do' ? undefined : left
      if (!goesOn(after)) return
    }
  },
  select: (run, { value, cases }, frame) => {
    const wanted = evaluate(run, value, frame)
    // Only true itself is a match, not a comparison that gives Null.
    const isMeant = (one) => applyBinary('=', wanted, evaluate(run, one, frame)) === true
    const found = cases.find(({ values }) => !values || values.some(isMeant))
    return found && runBlock(run, found.body, frame)
  },
  within: (run, { target, body }, frame) => {
    // The target is worked out before it is pushed, so a nested `With .Child` still refers to the
    // outer one.
    frame.targets.push(evaluate(run, target, frame))
    const left = runBlock(run, body, frame)
    frame.targets.pop()
    return left
  },
  exit: (_run, { what }) => what,
}

/** A condition that fails leads on to the next statement, and that is the first one inside. */
const isTrue = (run, condition, frame) =>
  attempt(run, frame, () => holds(evaluate(run, condition, frame)), true)

/** Without `Set` an object gives what stands for it, and a list is copied. */
function plain(value) {
  if (value instanceof HostObject) return value.standard()
  return Array.isArray(value) ? [...value] : value
}

function iterate(value) {
  // Walks through a copy, so a body that changes the list does not disturb the loop.
  if (Array.isArray(value)) return [...value]
  if (value instanceof HostObject && value.items) return value.items()
  throw new ScriptError(451)
}

function assign(run, target, value, frame) {
  if (target.kind === 'member') {
    return objectOf(run, target.target, frame).set(target.name, value)
  }
  if (target.kind === 'name') {
    const found = findVariable(run, target.name, frame)
    if (!found && run.code.isExplicit) throw new ScriptError(500, target.text)
    const variable = found ?? declare(frame, target.name)
    variable.value = value
    return
  }
  // Works on the variable's own list, not a copy, so that the write below is seen through the
  // variable.
  const list = target.kind === 'call' ? evaluate(run, target.target, frame) : undefined
  if (!Array.isArray(list)) throw new ScriptError(13, target.target?.text)
  const args = target.args.map((arg) => evaluate(run, arg, frame))
  list[indexOf(list, args)] = value
}

module.exports = { runBlock }

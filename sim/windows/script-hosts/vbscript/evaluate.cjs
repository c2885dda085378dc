const { ScriptError } = require('./errors.cjs')
const { builtIn } = require('./functions.cjs')
const { HostObject } = require('./host-object.cjs')
const { applyBinary, applyUnary } = require('./operators.cjs')
const { NOTHING, toWhole } = require('./values.cjs')

/**
 * @typedef {{ variables: Map<string, { value: unknown }>, isSkipping: boolean, targets: unknown[],
 *   procedure?: { name: string } }} Frame `targets` are those of With
 * @typedef {{ globals: Frame, code: ReturnType<import('./statements.cjs').parseScript>,
 *   objects: Map<string, unknown>, callProcedure: Function }} Run `objects`: what the host adds
 */

/** @param {Run} run @param {any} node @param {Frame} frame @returns {any} */
const evaluate = (run, node, frame) => KINDS[node.kind](run, node, frame)

const KINDS = {
  literal: (_run, { value }) => value,
  missing: () => undefined,
  group: (run, { inner }, frame) => evaluate(run, inner, frame),
  unary: (run, { operator, operand }, frame) => applyUnary(operator, evaluate(run, operand, frame)),
  binary: (run, { operator, left, right }, frame) =>
    applyBinary(operator, evaluate(run, left, frame), evaluate(run, right, frame)),
  with: (_run, _node, frame) => frame.targets.at(-1),
  name: (run, node, frame) => {
    const variable = findVariable(run, node.name, frame)
    if (variable) return variable.value
    const known = lookUp(run, node.name)
    if (known !== undefined) return typeof known === 'function' ? known([], frame) : known
    if (run.code.isExplicit) throw new ScriptError(500, node.text)
    return declare(frame, node.name).value
  },
  member: (run, node, frame) => objectOf(run, node.target, frame).get(node.name),
  call: (run, { target, args }, frame) => {
    if (target.kind === 'member') {
      const object = objectOf(run, target.target, frame)
      return object.get(target.name, valuesOf(run, args, frame))
    }
    if (target.kind === 'name') {
      const isRecursion = target.name === frame.procedure?.name
      const variable = isRecursion ? undefined : findVariable(run, target.name, frame)
      if (!variable) return callNamed(run, target, args, frame)
    }
    return pick(evaluate(run, target, frame), valuesOf(run, args, frame), target)
  },
}

/** @param {Run} run @param {string} name @param {Frame} frame */
const findVariable = (run, name, frame) =>
  frame.variables.get(name) ?? run.globals.variables.get(name)

/** @param {Frame} frame @param {string} name */
function declare(frame, name) {
  const variable = { value: undefined }
  frame.variables.set(name, variable)
  return variable
}

const valuesOf = (run, args, frame) => args.map((arg) => evaluate(run, arg, frame))

/** A procedure, an object of the host, or what the language brings along. */
function lookUp(run, name) {
  const procedure = run.code.procedures.get(name)
  if (procedure) return (args, frame) => run.callProcedure(procedure, args, frame)
  const found = run.objects.has(name) ? run.objects.get(name) : builtIn(name)
  return typeof found === 'function' ? (args, frame) => found(...valuesOf(run, args, frame)) : found
}

function callNamed(run, { name, text }, args, frame) {
  const known = lookUp(run, name)
  if (typeof known === 'function') return known(args, frame)
  if (known === undefined) throw new ScriptError(13, text)
  return args.length === 0 ? known : pick(known, valuesOf(run, args, frame), { text })
}

/** One place of a list, or what an object gives for the arguments. */
function pick(value, args, { text }) {
  if (value instanceof HostObject) return value.standard(args)
  if (!Array.isArray(value)) throw new ScriptError(13, text)
  return value[indexOf(value, args)]
}

function indexOf(list, args) {
  const index = args.length === 1 ? toWhole(args[0]) : -1
  if (index < 0 || index >= list.length) throw new ScriptError(9)
  return index
}

/** @returns {HostObject} */
function objectOf(run, node, frame) {
  const value = evaluate(run, node, frame)
  if (value === NOTHING) throw new ScriptError(91, node.text)
  if (!(value instanceof HostObject)) throw new ScriptError(424, node.text ?? '')
  return value
}

module.exports = { callNamed, declare, evaluate, findVariable, indexOf, objectOf }

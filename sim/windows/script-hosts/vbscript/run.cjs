const { CompileError, ScriptError } = require('./errors.cjs')
const { declare, evaluate, findVariable } = require('./evaluate.cjs')
const { runBlock } = require('./execute.cjs')
const { HostObject } = require('./host-object.cjs')
const { parseScript } = require('./statements.cjs')
const { toWhole } = require('./values.cjs')

/** Ends the script from within, like WScript.Quit. */
class Quit {
  constructor(exitCode = 0) {
    this.exitCode = exitCode
  }
}

/**
 * Runs a script to its end. A fault that it does not handle comes out as the error.
 * @param {string} source
 * @param {{ say: (texts: Record<string, string>) => string, objects: Record<string, unknown>,
 *   checkTime: () => void }} host
 */
function runScript(source, { say, objects, checkTime }) {
  const code = parseScript(source)
  const run = {
    code,
    globals: newFrame(code.declared),
    objects: new Map(Object.entries(objects).map(([name, value]) => [name.toLowerCase(), value])),
    error: undefined,
    checkTime,
    callProcedure: (procedure, args, frame) => callProcedure(run, procedure, args, frame),
  }
  run.objects.set('err', errorObject(run, say))
  runBlock(run, code.body, run.globals)
}

const newFrame = (names) => ({
  variables: new Map([...names].map((name) => [name, { value: undefined }])),
  isSkipping: false,
  targets: [],
})

function errorObject(run, say) {
  const members = {
    get Number() {
      return run.error?.number ?? 0
    },
    get Description() {
      return run.error?.describe(say) ?? ''
    },
    get Source() {
      return run.error?.source(say) ?? ''
    },
    Clear: () => {
      run.error = undefined
    },
    Raise: (number, source = '', description = '') => {
      throw new ScriptError(toWhole(number), undefined, { source, description })
    },
  }
  return new HostObject('Err', members, { standard: 'Number' })
}

function callProcedure(run, procedure, args, caller) {
  const { name, parameters, body, declared } = procedure
  if (args.length !== parameters.length) throw new ScriptError(450, name)
  const frame = { ...newFrame(declared), procedure }
  parameters.forEach((parameter, at) => {
    const arg = args[at]
    // A variable is handed over itself: the procedure can change it.
    const own = arg.kind === 'name' && !parameter.isCopy && findVariable(run, arg.name, caller)
    const variable = own || { value: evaluate(run, arg, caller) }
    frame.variables.set(parameter.name, variable)
  })
  const result = declare(frame, name)
  runBlock(run, body, frame)
  return result.value
}

module.exports = { CompileError, Quit, runScript, ScriptError }

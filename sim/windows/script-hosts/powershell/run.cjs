// Runs the statements and commands of a script.
const { NotSimulated } = require('../not-simulated.cjs')
const { bindArguments } = require('./binding.cjs')
const { errorRecord, PsError } = require('./errors.cjs')
const { evaluate, Scope } = require('./evaluate.cjs')
const { Leave, STATEMENTS } = require('./execute.cjs')
const { toNumber } = require('./operators.cjs')
const { getMember } = require('./members.cjs')
const { ScriptBlock, toText } = require('./values.cjs')

const CMDLETS = {
  ...require('./cmdlets/management.cjs'),
  ...require('./cmdlets/objects.cjs'),
  ...require('./cmdlets/output.cjs'),
  ...require('./cmdlets/printing.cjs'),
}
const ALIASES = {
  '%': 'ForEach-Object',
  '?': 'Where-Object',
  echo: 'Write-Output',
  foreach: 'ForEach-Object',
  gcim: 'Get-CimInstance',
  gsv: 'Get-Service',
  gwmi: 'Get-WmiObject',
  measure: 'Measure-Object',
  select: 'Select-Object',
  sleep: 'Start-Sleep',
  sort: 'Sort-Object',
  where: 'Where-Object',
  write: 'Write-Output',
}
/** These belong to PowerShell itself; all others come from modules, which are loaded on first use. */
const BUILT_IN = /^(where|foreach)-object$|^out-null$/i

const PREFERENCES = { 0: 'SilentlyContinue', 1: 'Stop', 2: 'Continue', 4: 'Ignore' }

class Run {
  /**
   * @param {{ environment: Record<string, string | undefined>, say: (texts: any) => string,
   *   sleep: (ms: number) => void, fault: (name: string, asked: string) => any,
   *   write: (text: string) => void, report: (error: PsError) => void, loadModule: () => void,
   *   output: { codePage: number } }} host
   */
  constructor(host) {
    Object.assign(this, host)
    this.succeeded = true
    /** how many `try` blocks the script is in */
    this.tries = 0
    this.functions = new Map()
    this.globals = new Scope(undefined, {
      true: true,
      false: false,
      erroractionpreference: 'Continue',
      progresspreference: 'Continue',
      warningpreference: 'Continue',
      error: [],
      args: [],
    })
  }

  /** @param {string} name */
  preference(name) {
    return toText(this.globals.get(name))
  }

  /** Runs statements and gives what they put out. */
  collect(statements, scope) {
    const found = []
    this.statements(statements, scope, (item) => found.push(item))
    return found
  }

  /** @param {(item: unknown) => void} emit takes each object as it comes out */
  statements(statements, scope, emit) {
    for (const statement of statements) {
      try {
        const act = STATEMENTS[statement.kind]
        act(this, statement, scope, emit)
      } catch (error) {
        if (!(error instanceof PsError)) throw error
        error.place ??= statement
        this.succeeded = false
        const preference = toText(scope.get('erroractionpreference')).toLowerCase()
        if (this.tries > 0 || error.isFatal || preference === 'stop') throw error
        this.note(error, preference)
      }
    }
  }

  /** @param {PsError} error @param {string} preference what to do with it */
  note(error, preference) {
    this.globals.get('error').unshift(errorRecord(error, this.say))
    if (!/^(silentlycontinue|ignore)$/i.test(preference)) this.report(error)
  }

  /** Runs a block with arguments and variables of its own. */
  call(block, scope, args) {
    const inner = new Scope(scope, { args })
    block.node.parameters.forEach(({ name, standard }, at) => {
      inner.variables.set(name, args[at] ?? (standard ? evaluate(this, standard, scope) : null))
    })
    return this.block(block, inner)
  }

  block({ node }, scope) {
    const found = []
    try {
      this.statements(node.statements, scope, (item) => found.push(item))
    } catch (left) {
      if (!(left instanceof Leave) || left.what !== 'return') throw left
    }
    return found
  }

  /** @param {unknown[]} [input] what comes through the pipeline */
  command(step, input, scope) {
    const called = evaluate(this, step.name, scope)
    const values = () => step.parts.map(({ value }) => evaluate(this, value, scope))
    if (called instanceof ScriptBlock) return this.call(called, scope, values())
    const written = toText(called)
    const own = this.functions.get(written.toLowerCase())
    if (own) return this.callFunction(own, step, scope)
    const name = ALIASES[written.toLowerCase()] ?? written
    const key = Object.keys(CMDLETS).find((one) => one.toLowerCase() === name.toLowerCase())
    if (!key) return failUnknown(written)
    return this.cmdlet(key, step, input, scope)
  }

  callFunction({ parameters, block }, step, scope) {
    const names = parameters.map(({ name }) => name)
    const bound = bindArguments('the function', { positional: names }, step.parts, (node) =>
      evaluate(this, node, scope),
    )
    return this.call(
      new ScriptBlock(block),
      scope,
      names.map((name) => bound[name]),
    )
  }

  cmdlet(name, step, input, scope) {
    const { run, ...parameters } = CMDLETS[name]
    if (!BUILT_IN.test(name)) this.loadModule()
    const args = bindArguments(name, parameters, step.parts, (node) => evaluate(this, node, scope))
    const chosen = args.ErrorAction ?? scope.get('erroractionpreference')
    const preference = PREFERENCES[chosen] ?? toText(chosen)
    const fail = (error) => {
      error.place ??= { ...step, command: name }
      step.hasFailed = true
      if (/^stop$/i.test(preference)) throw Object.assign(error, { isFatal: true })
      this.note(error, step.isSilenced ? 'ignore' : preference)
    }
    const fault = this.fault(name, JSON.stringify(args))
    if (fault) {
      fail(new PsError(fault.stderr ?? 'Generic failure', { id: `Fault,${name}` }))
      return []
    }
    // The block shares the variables of the script around it.
    const invoke = (block, item) => scope.withItem(item, () => this.block(block, scope))
    return run({ args, input, run: this, fail, invoke }) ?? []
  }

  /** `[Type]::Member = value`. */
  setStatic(type, member, value) {
    if (!/^(system\.)?console$/i.test(type) || !/^outputencoding$/i.test(member)) {
      throw new NotSimulated(`setting [${type}]::${member}`)
    }
    this.output.codePage = toNumber(getMember(value, 'CodePage'))
  }
}

function failUnknown(name) {
  // It may well exist on Windows.
  if (/^[a-z]+-[a-z]+$/i.test(name)) throw new NotSimulated(name)
  const texts = {
    'en-US': `The term '${name}' is not recognized as the name of a cmdlet, function, script file, or operable program. Check the spelling of the name, or if a path was included, verify that the path is correct and try again.`,
    'zh-CN': `无法将“${name}”项识别为 cmdlet、函数、脚本文件或可运行程序的名称。请检查名称的拼写，如果包括路径，请确保路径正确，然后再试一次。`,
  }
  const category = `ObjectNotFound: (${name}:String) []`
  throw new PsError(texts, { id: 'CommandNotFoundException', category })
}

module.exports = { Leave, Run }

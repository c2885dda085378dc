// What all simulated Windows commands share: the log, the faults, language and code page.
const path = require('node:path')
const { encode } = require('./code-page.cjs')
const { endWithStarter } = require('./lifetime.cjs')
const { keepPace } = require('./pace.cjs')
const { appendToLog, changeState, readState } = require('./pc-folder.cjs')

/**
 * @typedef {{ exitCode?: number, stdout?: string, stderr?: string, codePage?: number,
 *   isExact?: boolean }} Answer `isExact`: line ends stay as they are
 * @typedef {{
 *   args: string[],
 *   environment: Record<string, string | undefined>,
 *   read: (subject: string) => any,
 *   change: (subject: string, change: (value: any) => unknown) => void,
 *   say: (texts: Record<string, string>) => string,
 *   fault: (name: string, asked: string) => any,
 *   sleep: (ms: number) => void,
 * }} Call `say` picks the text in the language of the PC, else the English one; `fault` finds the fault
 * of a part of the command, such as one cmdlet
 * @typedef {{ scriptOf?: (args: string[]) => string | undefined, paceMs?: number }} Nature
 * `scriptOf`: the script that the arguments name or hold, for the log and the faults
 */

/**
 * Makes the module a Windows command of the same name. Started by itself it answers its process's
 * arguments; the command shell and tests call it within their own process.
 * @param {NodeJS.Module} module
 * @param {(call: Call) => Answer | Promise<Answer>} answer
 * @param {Nature} [nature]
 */
function command(module, answer, { scriptOf, paceMs } = {}) {
  const name = path.basename(module.filename, '.cjs')
  const isProcess = require.main === module
  /** @param {string[]} args @param {{ environment?: Call['environment'], killed?: AbortSignal }} [child] */
  const run = async (args, { environment = process.env, killed } = {}) => {
    const script = scriptOf?.(args)
    const log = (entry) => appendToLog(path.join(root(), 'log'), 'commands', entry)
    log({ command: name, args, script })
    const host = { name, args, isProcess, windows: windows(), killed }
    const endPace = paceMs && keepPace({ ...host, paceMs })
    const fault = takeFault(name, script === undefined ? args : [...args, script])
    if (fault?.hang) await new Promise(() => isOwnProcess() && endWithStarter())
    if (fault?.delay) await new Promise((resolve) => setTimeout(resolve, fault.delay))
    await endPace?.()
    if (killed?.aborted) return {}
    if (fault && ('exitCode' in fault || 'stdout' in fault || 'stderr' in fault)) {
      return { exitCode: fault.stderr ? 1 : 0, ...fault }
    }
    try {
      const faultOf = (part, asked) => takeFault(part, [asked])
      return await answer({ args, environment, read, change, say, fault: faultOf, sleep })
    } catch (error) {
      log({ command: name, error: error.message })
      return { exitCode: 1, stderr: `${name}: ${error.message}\n` }
    }
  }
  module.exports = run
  // The rest of the module has to be there before it is asked.
  if (isProcess) process.nextTick(() => run(process.argv.slice(2)).then(deliver))
}

/** A test that asks a command within its own process must not end with it. */
const isOwnProcess = () =>
  path.dirname(require.main?.filename ?? '') === path.join(__dirname, 'commands')

function sleep(ms) {
  if (!isOwnProcess()) throw new Error('waiting inside a script needs a process of its own')
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, Math.max(0, ms))
}

const root = () => {
  if (process.env.SIM_PC) return process.env.SIM_PC
  throw new Error('SIM_PC is not set: it names the folder of the simulated shop PC')
}
const windows = () => path.join(root(), 'windows')

/** @type {Call['read']} */
const read = (subject) => readState(windows(), subject)
/** @type {Call['change']} */
const change = (subject, how) => changeState(windows(), subject, how)
/** @type {Call['say']} */
const say = (texts) => texts[read('system').language] ?? texts['en-US']

/**
 * The fault that is meant for a call; one that lasts for some calls is used up.
 * @param {string} name @param {string[]} args
 * @param {boolean} isStart for a fault that keeps the command from starting
 */
function takeFault(name, args, isStart = false) {
  const line = args.join(' ')
  const isMeant = (fault) =>
    fault.command === name &&
    fault.times !== 0 &&
    Boolean(fault.startError) === isStart &&
    line.includes(fault.args ?? '')
  const found = read('faults').find(isMeant)
  if (found?.times) change('faults', (faults) => void faults.find(isMeant).times--)
  return found
}

/** What the process writes. @param {Answer} answer */
function toBytes({ stdout = '', stderr = '', codePage, isExact }) {
  const page = codePage ?? read('system').codePage
  const bytes = (text) => encode(isExact ? text : text.replace(/\r?\n/g, '\r\n'), page)
  return { stdout: bytes(stdout), stderr: bytes(stderr) }
}

/** @param {Answer} answer */
function deliver(answer) {
  const { stdout, stderr } = toBytes(answer)
  process.stdout.write(stdout)
  process.stderr.write(stderr)
  const { exitCode = 0 } = answer
  // The system below keeps only the last eight bits, which must not make a success of a failure.
  process.exitCode = exitCode & 0xff || (exitCode === 0 ? 0 : 1)
}

module.exports = { command, takeFault, toBytes }

// What all simulated Windows commands share: the log, the faults, language and code page.
const path = require('node:path')
const { encode } = require('./code-page.cjs')
const { endWithStarter } = require('./lifetime.cjs')
const { appendToLog, changeState, readState } = require('./pc-folder.cjs')

/**
 * @typedef {{ exitCode?: number, stdout?: string, stderr?: string, codePage?: number }} Answer
 * @typedef {{
 *   args: string[],
 *   read: (subject: string) => any,
 *   change: (subject: string, change: (value: any) => unknown) => void,
 *   say: (texts: Record<string, string>) => string,
 * }} Call `say` picks the text in the language of the PC, else the English one
 */

/**
 * Makes the module a Windows command of the same name. Started by itself it answers its process's
 * arguments; the command shell calls it within its own process.
 * @param {NodeJS.Module} module
 * @param {(call: Call) => Answer | Promise<Answer>} answer
 */
function command(module, answer) {
  const name = path.basename(module.filename, '.cjs')
  /** @param {string[]} args */
  const run = async (args) => {
    appendToLog(path.join(root(), 'log'), 'commands', { command: name, args })
    const fault = takeFault(name, args)
    if (fault?.hang) await new Promise(() => endWithStarter())
    if (fault?.delay) await new Promise((resolve) => setTimeout(resolve, fault.delay))
    if (fault && ('exitCode' in fault || 'stdout' in fault || 'stderr' in fault)) {
      return { exitCode: fault.stderr ? 1 : 0, ...fault }
    }
    try {
      return await answer({ args, read, change, say })
    } catch (error) {
      appendToLog(path.join(root(), 'log'), 'commands', { command: name, error: error.message })
      return { exitCode: 1, stderr: `${name}: ${error.message}\n` }
    }
  }
  module.exports = run
  // The rest of the module has to be there before it is asked.
  if (require.main === module) process.nextTick(() => run(process.argv.slice(2)).then(deliver))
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

/** @param {string} name @param {string[]} args */
function takeFault(name, args) {
  const line = args.join(' ')
  const isMeant = (fault) =>
    fault.command === name && fault.times !== 0 && line.includes(fault.args ?? '')
  const found = read('faults').find(isMeant)
  if (found?.times) change('faults', (faults) => void faults.find(isMeant).times--)
  return found
}

/** @param {Answer} answer */
function deliver({ exitCode = 0, stdout = '', stderr = '', codePage }) {
  const page = codePage ?? read('system').codePage
  const bytes = (text) => encode(text.replace(/\r?\n/g, '\r\n'), page)
  process.stdout.write(bytes(stdout))
  process.stderr.write(bytes(stderr))
  process.exitCode = exitCode
}

module.exports = { command }

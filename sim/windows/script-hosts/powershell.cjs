// Windows PowerShell 5.1, as far as a script on its command line uses it.
const { NotSimulated } = require('./not-simulated.cjs')
const { describeError, PsError } = require('./powershell/errors.cjs')
const { ParseError, parseScript } = require('./powershell/parser.cjs')
const { Leave, Run } = require('./powershell/run.cjs')
const { Hashtable, PsObject, toText, typeName } = require('./powershell/values.cjs')

const FLAGS = ['noprofile', 'noninteractive', 'nologo', 'sta', 'mta']
const VALUES = ['executionpolicy', 'windowstyle', 'outputformat', 'inputformat']
const SHORT = {
  ec: 'encodedcommand',
  e: 'encodedcommand',
  ep: 'executionpolicy',
  ex: 'executionpolicy',
}

/** @param {string[]} args @returns {{ script?: string, isEncoded?: boolean, outputformat?: string }} */
function readOptions(args) {
  const options = {}
  for (let at = 0; at < args.length; at++) {
    const word = /^[-/](\w+)$/.exec(args[at])?.[1].toLowerCase() ?? ''
    const names = [...FLAGS, ...VALUES, 'command', 'encodedcommand']
    const name = SHORT[word] ?? names.find((one) => word && one.startsWith(word))
    if (name === 'encodedcommand') return { ...options, ...decodeScript(args[at + 1]) }
    if (name === 'command' || !word) {
      return { ...options, script: args.slice(name ? at + 1 : at).join(' ') }
    }
    if (!name) throw new NotSimulated(args[at])
    if (VALUES.includes(name)) options[name] = args[++at]
  }
  throw new NotSimulated('powershell without a script')
}

/** The text must be UTF-16; of another encoding nothing sensible is left. */
function decodeScript(code = '') {
  const isBase64 = /^[A-Za-z\d+/]+={0,2}$/.test(code) && code.length % 4 === 0
  const script = isBase64 ? Buffer.from(code, 'base64').toString('utf16le') : undefined
  return { script, isEncoded: true }
}

/** The script on a command line, for the log. @param {string[]} args */
function scriptOf(args) {
  try {
    return readOptions(args).script
  } catch {
    return undefined
  }
}

/** @param {string[]} args @param {import('../command.cjs').Call} call */
function runPowerShell(args, call) {
  const { say, sleep, fault } = call
  const { script, isEncoded, outputformat } = readOptions(args)
  const output = { stdout: '', codePage: call.read('system').codePage }
  const errors = errorStream(isEncoded && !outputformat)
  const end = (exitCode) => ({ ...output, stderr: errors.text(), exitCode, isExact: true })
  if (script === undefined) {
    errors.write([
      say({
        'en-US':
          'Cannot process the command because the value specified with -EncodedCommand is not properly encoded. The value must be Base64 encoded.',
        'zh-CN':
          '无法处理该命令，因为使用 -EncodedCommand 指定的值未正确编码。该值必须用 Base64 编码。',
      }),
    ])
    return end(0xfffd0000)
  }

  const report = (error) => errors.write(describeError(error, script, say))
  const write = (text) => {
    output.stdout += text
  }
  const environment = { ...call.environment }
  const run = new Run({ environment, say, sleep, fault, write, report, output, loadModule })
  let isReady = false
  function loadModule() {
    if (!isReady && !/^silentlycontinue$/i.test(run.preference('progresspreference'))) {
      errors.progress(
        say({ 'en-US': 'Preparing modules for first use.', 'zh-CN': '正在准备首次使用模块。' }),
      )
    }
    isReady = true
  }
  try {
    const { statements } = parseScript(script.replace(/^\ufeff/, ''))
    run.statements(statements, run.globals, (item) => write(display(item)))
    return end(run.succeeded ? 0 : 1)
  } catch (error) {
    if (error instanceof Leave) return end(error.exitCode)
    if (!(error instanceof PsError) && !(error instanceof ParseError)) throw error
    report(error)
    return end(1)
  }
}

/** What is left on the console of an object that comes out at the end. */
function display(item) {
  if (item instanceof PsObject || item instanceof Hashtable || item instanceof Date) {
    throw new NotSimulated(
      `showing ${typeName(item)} as a table or list (use ConvertTo-Json or texts)`,
    )
  }
  return item === null ? '' : `${toText(item)}\r\n`
}

const HEAD =
  '#< CLIXML\r\n<Objs Version="1.1.0.1" xmlns="http://schemas.microsoft.com/powershell/2004/04">'

/** Started with an encoded script, PowerShell takes its starter for another PowerShell. */
function errorStream(isXml) {
  let written = ''
  const entities = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }
  const escapeXml = (text) => text.replace(/[&<>]/g, (sign) => entities[sign])
  return {
    write: (lines) => {
      for (const line of lines) {
        written += isXml ? `<S S="Error">${escapeXml(line)}_x000D__x000A_</S>` : `${line}\r\n`
      }
    },
    progress: (text) => {
      if (isXml)
        written += `<Obj S="progress" RefId="0"><MS><PR N="Record"><AV>${text}</AV></PR></MS></Obj>`
    },
    text: () => (isXml && written ? `${HEAD}${written}</Objs>` : written),
  }
}

module.exports = { runPowerShell, scriptOf }

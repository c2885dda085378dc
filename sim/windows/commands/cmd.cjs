// The command shell. It runs the simulated commands within its own process.
const fs = require('node:fs')
const path = require('node:path')
const { splitArguments, splitShellLine } = require('../command-line.cjs')
const { command } = require('../command.cjs')

command(module, ({ args, say }) => runLine(args.join(' '), say))

async function runLine(options, say) {
  const [, switches, quoted] = /^(.*?)\/c\s*(.*)$/is.exec(options) ?? []
  if (quoted === undefined) throw new Error(`only "cmd /c <line>" is simulated, not ${options}`)
  const total = { exitCode: 0, stdout: '', stderr: '', nul: '' }
  for (const { operator, text, streams } of splitShellLine(expand(unquote(quoted, switches)))) {
    if (operator === '|') throw new Error('a pipe is not simulated')
    if (operator === '&&' && total.exitCode !== 0) continue
    if (operator === '||' && total.exitCode === 0) continue
    const answer = await runPart(text, say)
    total.exitCode = answer.exitCode ?? 0
    total[streams[1]] += answer.stdout ?? ''
    total[streams[2]] += answer.stderr ?? ''
    total.codePage = answer.codePage ?? total.codePage
  }
  return total
}

/** The outer quotes belong to the shell, unless they only hold the name of a program. */
function unquote(line, switches) {
  const isName = !/\/s/i.test(switches) && /^"[^"&<>()@^|]*\s[^"&<>()@^|]*"$/.test(line)
  return line.startsWith('"') && !isName ? line.replace(/^"(.*)"/s, '$1') : line
}

function expand(line) {
  const variables = new Map(Object.entries(process.env).map(([name, v]) => [name.toLowerCase(), v]))
  return line.replace(/%([^%]+)%/g, (all, name) => variables.get(name.toLowerCase()) ?? all)
}

async function runPart(text, say) {
  const [program = '', ...args] = splitArguments(text)
  const name = program
    .split(/[\\/]/)
    .at(-1)
    .toLowerCase()
    .replace(/\.(exe|com)$/, '')
  if (name === '') return {}
  if (name === 'chcp')
    return { codePage: Number(args[0]), stdout: `Active code page: ${args[0]}\n` }
  if (name === 'cmd') return runLine(text.replace(/^("[^"]*"|\S+)\s*/, ''), say)
  const installed = path.join(process.env.SIM_PC, 'windows/System32', `${name}.exe`)
  const script = path.join(__dirname, `${name}.cjs`)
  if (fs.existsSync(installed) && fs.existsSync(script)) return require(script)(args)
  const stderr = say({
    'zh-CN': `'${program}' 不是内部或外部命令，也不是可运行的程序\n或批处理文件。\n`,
    'en-US': `'${program}' is not recognized as an internal or external command,\noperable program or batch file.\n`,
  })
  return { exitCode: 1, stderr }
}

// The Windows script host, which runs a script file from the command line (cscript).
const fs = require('node:fs')
const path = require('node:path')
const { decode } = require('../code-page.cjs')
const { NotSimulated } = require('./not-simulated.cjs')
const { CompileError, Quit, runScript, ScriptError } = require('./vbscript/run.cjs')
const { hostObjects } = require('./vbscript/script-host.cjs')

/** The script took longer than //T allows. */
class OutOfTime extends Error {}

const BANNER = {
  'zh-CN':
    'Microsoft (R) Windows Script Host Version 5.812\n版权所有(C) Microsoft Corporation。保留所有权利。\n\n',
  'en-US':
    'Microsoft (R) Windows Script Host Version 5.812\nCopyright (C) Microsoft Corporation. All rights reserved.\n\n',
}

/** @param {string[]} args */
function readOptions(args) {
  const options = { isSilent: false, limit: Number.POSITIVE_INFINITY }
  // Options end at the first argument without `//`, and what follows the file belongs to the
  // script: `//nologo a.vbs //x` gives the file a.vbs and `//x` as the rest. With nothing but
  // options `file` stays undefined, which runScriptHost refuses.
  const at = args.findIndex((arg) => !arg.startsWith('//'))
  const end = at < 0 ? args.length : at
  for (const option of args.slice(0, end)) {
    const [, seconds] = /^\/\/t:(\d+)$/i.exec(option) ?? []
    if (seconds) options.limit = Number(seconds) * 1000
    else if (/^\/\/nologo$/i.test(option)) options.isSilent = true
    else if (!/^\/\/(b|i|logo|e:vbscript)$/i.test(option)) throw new NotSimulated(option)
  }
  return { ...options, file: args[end], rest: args.slice(end + 1) }
}

/** A file without the mark of UTF-16 is taken for one in the PC's code page, whatever it is. */
function readScript(file, codePage) {
  const bytes = fs.readFileSync(file)
  // The mark, FF FE, is cut off below so that it does not reach the parser as a character.
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe
  return isUtf16 ? bytes.subarray(2).toString('utf16le') : decode(bytes, codePage)
}

/**
 * @param {string[]} args
 * @param {import('../command.cjs').Call} call
 */
function runScriptHost(args, call) {
  const { say } = call
  const { isSilent, limit, file, rest } = readOptions(args)
  const output = { stdout: isSilent ? '' : say(BANNER).replace(/\n/g, '\r\n'), stderr: '' }
  // Copies `output` only when the script has ended, so what it wrote before a fault or a Quit is
  // kept, and the message comes after it.
  const end = (exitCode, message = '') => {
    output.stderr += message && `${message}\r\n`
    return { ...output, exitCode, isExact: true }
  }
  const inputError = (texts) => end(1, say(texts))
  if (!file) throw new NotSimulated('cscript without a script')
  const full = path.resolve(file)
  if (!fs.existsSync(full)) {
    return inputError({
      'en-US': `Input Error: Can not find script file "${full}".`,
      'zh-CN': `输入错误: 没有找到脚本文件"${full}"。`,
    })
  }
  if (!/\.vbs$/i.test(full)) throw new NotSimulated(`a script that is no VBScript, ${file}`)

  const { codePage } = call.read('system')
  const start = Date.now()
  const checkTime = () => {
    if (Date.now() - start > limit) throw new OutOfTime()
  }
  const sleep = (ms) => {
    // Waits no longer than the limit leaves: with //T:1 and 200 ms gone, a sleep of 5000 ms is cut
    // to 800. Without //T the remainder is infinite and `ms` stands.
    call.sleep(Math.min(ms, start + limit - Date.now()))
    checkTime()
  }
  const { environment, fault } = call
  const host = { file: full, args: rest, codePage, environment, fault, output, sleep }
  try {
    runScript(readScript(full, codePage), { say, objects: hostObjects(host), checkTime })
    return end(0)
  } catch (error) {
    if (error instanceof Quit) return end(error.exitCode)
    if (error instanceof CompileError) {
      return end(1, `${full}(${error.line}, ${error.column}) ${error.describe(say)}`)
    }
    if (error instanceof ScriptError) {
      const { line, column } = error.place
      // A fault at run time ends with exit code 0, unlike one of compilation, so it is stderr that
      // tells of it. The place is that of the innermost statement that failed.
      return end(0, `${full}(${line}, ${column}) ${error.source(say)}: ${error.describe(say)}`)
    }
    // NotSimulated and other unexpected errors go on to the caller instead of being shown as an
    // answer of cscript.
    if (!(error instanceof OutOfTime)) throw error
    return inputError({
      'en-US': `Script execution time was exceeded on script "${full}".\r\nScript execution was terminated.`,
      'zh-CN': `脚本 "${full}" 的执行时间已超过限制。\r\n脚本执行已终止。`,
    })
  }
}

module.exports = { runScriptHost }

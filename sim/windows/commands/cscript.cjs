// cscript [//nologo] [//T:seconds] <script.vbs> [arguments]: runs a VBScript file.
const fs = require('node:fs')
const { command } = require('../command.cjs')
const { runScriptHost } = require('../script-hosts/script-host.cjs')

/** Its plain letters, whatever it is written in. @param {string[]} args */
function scriptOf(args) {
  const file = args.find((arg) => !arg.startsWith('//'))
  if (file && fs.existsSync(file)) return fs.readFileSync(file, 'utf8').replace(/\0/g, '')
}

command(module, (call) => runScriptHost(call.args, call), { scriptOf, paceMs: 250 })

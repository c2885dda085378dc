// powershell [options] -EncodedCommand <Base64 of UTF-16> or -Command <script>: runs a script.
const { command } = require('../command.cjs')
const { runPowerShell, scriptOf } = require('../script-hosts/powershell.cjs')

command(module, (call) => runPowerShell(call.args, call), { scriptOf, paceMs: 1000 })

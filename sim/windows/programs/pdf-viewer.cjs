// Stands for the PDF viewer that the terminal prints with. Its faults stand in faults.json.
const { printFile } = require('../../printers/printing-tool.cjs')
const { takeFault } = require('../command.cjs')
const { startProgram } = require('../program.cjs')

const { args, note } = startProgram('SumatraPDF-3.4.6-32.exe')

async function run() {
  const fault = takeFault('pdf-viewer', args)
  if (fault?.hang) return
  if (fault?.delay) await new Promise((resolve) => setTimeout(resolve, fault.delay))
  const { exitCode, stderr } = fault?.exitCode ? fault : await printFile(args)
  if (stderr) note({ failed: stderr.trim() })
  process.exit(exitCode)
}

run().catch((error) => {
  note({ failed: error.message })
  process.exit(1)
})

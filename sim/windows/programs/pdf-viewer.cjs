// Stands for the PDF viewer that the terminal prints with. Its faults stand in faults.json.
const { printFile } = require('../../printers/printing-tool.cjs')
const { takeFault } = require('../command.cjs')
const { startProgram } = require('../program.cjs')

const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms))

/** @param {string[]} args @param {{ killed?: AbortSignal }} [process] */
async function run(args, { killed } = {}) {
  const { hang, delay, after, ...answer } = takeFault('pdf-viewer', args) ?? {}
  if (delay) await wait(delay)
  if (!after && !hang && !answer.exitCode) return printFile(args, undefined, killed)
  if (after) {
    const broken = new AbortController()
    killed?.addEventListener('abort', () => broken.abort())
    void printFile(args, undefined, broken.signal)
    await wait(after)
    if (!hang) broken.abort()
  }
  return hang ? new Promise(() => {}) : answer
}

module.exports = run
if (require.main === module) {
  const { args, note } = startProgram('SumatraPDF-3.4.6-32.exe')
  void run(args)
    .catch((error) => ({ exitCode: 1, stderr: error.message }))
    .then(({ exitCode, stderr }) => {
      if (stderr) note({ failed: stderr.trim() })
      process.exit(exitCode)
    })
}

// Stands for the uninstall helper: it can be started and looked at, and removes nothing.
const { startProgram } = require('../program.cjs')

startProgram('uninstall-helper.exe')

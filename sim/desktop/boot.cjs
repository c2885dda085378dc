// Stands for the program's own executable: looks for the application as the platform does.
const fs = require('node:fs')
const path = require('node:path')
const { changeState } = require('../windows/pc-folder.cjs')
const { startProgram } = require('../windows/program.cjs')
const { leaveTrace } = require('../windows/killed-programs.cjs')

startProgram('olvane-tavrik.exe')
leaveTrace()
require('electron') // the platform comes up first
require(path.resolve(findApplication()))

function findApplication() {
  const resources = path.join(process.env.SIM_PC ?? '', 'program/resources')
  // The files "inside" the archive are those of the project, as in a development run.
  const isBuilt = process.env.SIM_PACKAGED !== '1' || canOpen(path.join(resources, 'app.asar'))
  const folder = isBuilt ? '.' : path.join(resources, 'app')
  try {
    const { main } = JSON.parse(fs.readFileSync(path.join(folder, 'package.json'), 'utf8'))
    return path.join(folder, main)
  } catch {
    console.error('Unable to find a valid app')
    process.exit(1)
  }
}

/** An archive that another program holds is as good as none. */
function canOpen(archive) {
  let isHeld = false
  changeState(path.join(process.env.SIM_PC, 'windows'), 'desktop-faults', (faults) => {
    isHeld = faults.archiveHeld > 0
    if (isHeld) faults.archiveHeld--
  })
  return !isHeld && fs.existsSync(archive)
}

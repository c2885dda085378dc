import fs from 'node:fs'
import path from 'node:path'

/** The Windows commands of the PC: every script in `commands`, found with and without ".exe". */
export function installCommands(windows: string) {
  const system32 = path.join(windows, 'System32')
  fs.mkdirSync(system32, { recursive: true })
  // What waits to be printed lies in here too.
  for (const name of fs.readdirSync(system32)) {
    if (name !== 'spool') fs.rmSync(path.join(system32, name), { recursive: true })
  }
  for (const script of fs.readdirSync(scripts('commands'))) {
    const name = path.basename(script, '.cjs')
    for (const file of [name, `${name}.exe`]) {
      writeProgram(path.join(system32, file), path.join(scripts('commands'), script))
    }
  }
}

/** The helper executables that ship beside the terminal. */
export function installHelperPrograms(resources: string) {
  const places = {
    watchdog: 'watchdog/watchdog.exe',
    'printer-watch': 'printer-watch/printer-watch.exe',
    'uninstall-helper': 'uninstall-helper.exe',
    'pdf-viewer': 'pdf-viewer/SumatraPDF-3.4.6-32.exe',
  }
  for (const [name, place] of Object.entries(places)) {
    const file = path.join(resources, place)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    writeProgram(file, path.join(scripts('programs'), `${name}.cjs`))
  }
}

/** Everything of the simulation runs in the project's root folder, built or not. */
const scripts = (folder: string) => path.resolve('sim/windows', folder)

/** A launcher of two lines in place of a link: it still works when the program copies the file. */
function writeProgram(file: string, script: string) {
  const quoted = `'${script.replaceAll("'", `'\\''`)}'`
  fs.writeFileSync(file, `#!/bin/sh\nexec node ${quoted} "$@"\n`, { mode: 0o755 })
}

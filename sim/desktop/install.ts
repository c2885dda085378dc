import fs from 'node:fs'
import path from 'node:path'

/** The program's executable, and the folder beside its archive that the platform falls back to. */
export function installProgram(folder: string) {
  const executable = path.join(folder, 'olvane-tavrik.exe')
  const start = `exec node --require ./sim/register.cjs ./sim/desktop/boot.cjs "$@"`
  fs.writeFileSync(executable, `#!/bin/sh\n${start}\n`, { mode: 0o755 })
  const fallback = path.join(folder, 'resources/app')
  fs.rmSync(fallback, { recursive: true, force: true })
  // Built or not yet: it is the folder that gets packed.
  fs.symlinkSync(path.resolve('out/archive-restore'), fallback, 'dir')
}

import fs from 'node:fs'
import path from 'node:path'
import { runCommand } from '../../../src/modules/base/windows-command'
import { thisPc } from '../../pc'
import type { InstalledPrinter } from '../../printers/fresh'
import { changeWindowsState } from '../state'

const pc = thisPc()
let scripts = 0

/** Runs a VBScript file, as UTF-16 with a mark unless its bytes are given. */
export function runVbScript(script: string | Buffer, ...options: string[]) {
  const file = path.join(pc.temp, `${++scripts}.vbs`)
  fs.writeFileSync(file, typeof script === 'string' ? utf16(`\ufeff${script}`) : script)
  return runCommand('cscript.exe', ['//nologo', ...options, file])
}

/** Runs a script that writes UTF-8, as the program does. */
export function runPowerShell(script: string, encode: (text: string) => Buffer = utf16) {
  const first =
    "[Console]::OutputEncoding=[Text.Encoding]::UTF8;$ProgressPreference='SilentlyContinue';\n"
  return runEncoded(first + script, encode)
}

export function runEncoded(script: string, encode: (text: string) => Buffer = utf16) {
  const options = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass']
  const encoded = encode(script).toString('base64')
  return runCommand('powershell.exe', [...options, '-EncodedCommand', encoded])
}

const utf16 = (text: string) => Buffer.from(text, 'utf16le')

/** The lines of an answer, without the empty one at the end. */
export const lines = (text: string) => text.split('\r\n').slice(0, -1)

/** Gives the PC these printers, each with what is told of it. */
export function installPrinters(...printers: (Partial<InstalledPrinter> & { name: string })[]) {
  changeWindowsState(pc.windows, 'printers', () =>
    printers.map((one) => ({ driver: one.name, port: 'USB001', ...one })),
  )
}

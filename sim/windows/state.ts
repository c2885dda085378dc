import fs from 'node:fs'
import path from 'node:path'

/** `system.json`: what kind of PC it is. */
export interface SystemState {
  /** what the platform reports as the system's release */
  release: string
  hostname: string
  /** language of the answers of the Windows commands */
  language: 'zh-CN' | 'en-US'
}

/** `printers.json`: one entry an installed printer. */
export interface InstalledPrinter {
  name: string
  displayName: string
  isDefault: boolean
  driver: string
  port: string
}

const fresh = {
  system: { release: '10.0.22621', hostname: 'SHOP-PC', language: 'zh-CN' } as SystemState,
  printers: [
    {
      name: 'Microsoft Print to PDF',
      displayName: 'Microsoft Print to PDF',
      isDefault: true,
      driver: 'Microsoft Print To PDF',
      port: 'PORTPROMPT:',
    },
  ] as InstalledPrinter[],
  registry: {
    'HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography': {
      MachineGuid: { type: 'REG_SZ', data: '5f0c2a1e-7d43-4b8a-9c36-e1b2d4a6f870' },
    },
  } as Record<string, Record<string, { type: string; data: string }>>,
  /** time-outs in seconds, by power setting and supply */
  power: {
    STANDBYIDLE: { ac: 1800, dc: 900 },
    HIBERNATEIDLE: { ac: 0, dc: 10800 },
  },
  processes: [] as { name: string; pid: number; args: string[] }[],
  faults: [] as CommandFault[],
}

/** `faults.json`: a call that matches answers as told here instead of doing its work. */
export interface CommandFault {
  /** name of the command, without ".exe" */
  command: string
  /** a piece of the arguments, as written in one line; every call of the command without it */
  args?: string
  /** how many calls it lasts; all without it */
  times?: number
  /** milliseconds before the answer */
  delay?: number
  /** never ends by itself */
  hang?: boolean
  exitCode?: number
  stdout?: string
  stderr?: string
}

export type WindowsState = typeof fresh

export function readWindowsState<K extends keyof WindowsState>(windows: string, subject: K) {
  return JSON.parse(fs.readFileSync(fileOf(windows, subject), 'utf8')) as WindowsState[K]
}

/** Replaces a state file whole, so that a command that reads it never meets half of it. */
export function writeWindowsState<K extends keyof WindowsState>(
  windows: string,
  subject: K,
  value: WindowsState[K],
) {
  const file = fileOf(windows, subject)
  fs.writeFileSync(`${file}.${process.pid}`, `${JSON.stringify(value, null, 2)}\n`)
  fs.renameSync(`${file}.${process.pid}`, file)
}

/** Writes the state files that are not there yet. */
export function freshWindowsState(windows: string) {
  for (const subject of Object.keys(fresh) as (keyof WindowsState)[]) {
    if (!fs.existsSync(fileOf(windows, subject)))
      writeWindowsState(windows, subject, fresh[subject])
  }
}

const fileOf = (windows: string, subject: string) => path.join(windows, `${subject}.json`)

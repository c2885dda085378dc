import fs from 'node:fs'
import path from 'node:path'
import type { DesktopFaults } from '../desktop/faults'
import { freshPrinters, freshSpooler, type PrintingFaults } from '../printers/fresh'
import { changeState, readState, writeState } from './pc-folder.cjs'

/** `system.json`: what kind of PC it is. */
export interface SystemState {
  /** what the platform reports as the system's release */
  release: string
  hostname: string
  /** language of the answers of the Windows commands */
  language: 'zh-CN' | 'en-US' | 'ja-JP'
  /** code page in which they answer: 936 for Chinese, 65001 for UTF-8 */
  codePage: number
  /** the version that an installer has put on the PC; the project's own without it */
  programVersion?: string
  /** script hosts take as long as on a shop's PC; without it they answer as soon as they can */
  pace?: 'shop'
}

/** `processes.json`: what tasklist shows. */
export interface RunningProcess {
  name: string
  pid: number
  args: string[]
  /** a stand-in program that really runs under this id; others exist in the list only */
  live?: boolean
}

const fresh = {
  system: {
    release: '10.0.22621',
    hostname: 'SHOP-PC',
    language: 'zh-CN',
    codePage: 936,
  } as SystemState,
  printers: freshPrinters,
  spooler: freshSpooler,
  'printing-faults': {} as PrintingFaults,
  registry: {
    'HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography': {
      MachineGuid: { type: 'REG_SZ', data: '5f0c2a1e-7d43-4b8a-9c36-e1b2d4a6f870' },
    },
    'HKEY_CURRENT_USER\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Windows': {
      Device: { type: 'REG_SZ', data: 'Front Desk Laser,winspool,Ne00:' },
    },
  } as Record<string, Record<string, { type: string; data: string }>>,
  /** time-outs in seconds, by power setting and supply */
  power: {
    STANDBYIDLE: { ac: 1800, dc: 900 },
    HIBERNATEIDLE: { ac: 0, dc: 10800 },
  },
  processes: [] as RunningProcess[],
  faults: [] as CommandFault[],
  'desktop-faults': {} as DesktopFaults,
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
  /** the PDF viewer works for so many milliseconds before it hangs or fails */
  after?: number
  /** it cannot be started: ENOENT, or EPERM as when a virus scanner forbids it */
  startError?: 'ENOENT' | 'EPERM'
  exitCode?: number
  stdout?: string
  stderr?: string
}

export type WindowsState = typeof fresh

export function readWindowsState<K extends keyof WindowsState>(windows: string, subject: K) {
  return readState(windows, subject) as WindowsState[K]
}

/** Changes a state file while no command does; `change` gives the new value or changes the old. */
export function changeWindowsState<K extends keyof WindowsState>(
  windows: string,
  subject: K,
  // biome-ignore lint/suspicious/noConfusingVoidType: most callers change the value in place
  change: (value: WindowsState[K]) => WindowsState[K] | void,
) {
  changeState(windows, subject, change)
}

/** Switches a fault on, before the ones that are on already. */
export function addCommandFault(windows: string, fault: CommandFault) {
  changeWindowsState(windows, 'faults', (faults) => [fault, ...faults])
}

/** Writes the state files that are not there yet, and refuses a PC whose own ones are broken. */
export function freshWindowsState(windows: string) {
  for (const [subject, value] of Object.entries(fresh)) {
    const file = path.join(windows, `${subject}.json`)
    if (!fs.existsSync(file)) writeState(windows, subject, value)
    else if (Array.isArray(readState(windows, subject)) !== Array.isArray(value)) {
      throw new Error(`${file} does not hold what it should, mend or delete it`)
    }
  }
}

import fs from 'node:fs'
import path from 'node:path'
import { expect } from 'vitest'
import type { ShopPc } from '../sim/pc'

/** The per-user data folder of the terminal on a simulated PC. */
export const dataFolder = (pc: ShopPc) => path.join(pc.profile, 'AppData/Roaming/olvane-tavrik')

export function writeData(pc: ShopPc, files: Record<string, unknown>) {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(dataFolder(pc), name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  }
}

export const hasData = (pc: ShopPc, name: string) => fs.existsSync(path.join(dataFolder(pc), name))

// biome-ignore lint/suspicious/noExplicitAny: tests look into files of every shape
export function readData(pc: ShopPc, name: string): any {
  return JSON.parse(fs.readFileSync(path.join(dataFolder(pc), name), 'utf8'))
}

/** The files below a folder that hold a text: a secret must be in none. The program may go on meanwhile. */
export const filesWith = (folder: string, text: string): string[] =>
  fs.readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const file = path.join(folder, entry.name)
    try {
      if (entry.isDirectory()) return filesWith(file, text)
      return entry.isFile() && fs.readFileSync(file).includes(text) ? [file] : []
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
      throw error
    }
  })

interface LogLine {
  ts: string
  action: string
  detail?: string
  scene?: string
  printer?: string
  status?: string
  source?: string
  message?: string
}

/** The lines of the operation log. */
export function operationLog(pc: ShopPc): LogLine[] {
  const logs = path.join(dataFolder(pc), 'logs')
  const days = fs.existsSync(logs) ? fs.readdirSync(logs) : []
  const lines = days.flatMap((day) => fs.readFileSync(path.join(logs, day), 'utf8').split('\n'))
  return lines.filter(Boolean).map((line) => JSON.parse(line))
}

/** How often the terminal has learnt that a printer is at fault, or well again. */
export const timesFound = (pc: ShopPc, printer: string, state: 'at fault' | 'well') => {
  const scene = state === 'well' ? 'monitor_restore' : 'monitor_start'
  return operationLog(pc).filter((line) => line.scene === scene && line.printer === printer).length
}

/** The task store has read its files and looked for interrupted tasks. */
export const printSystemStarted = (pc: ShopPc) =>
  expect.poll(() => operationLog(pc).map(({ action }) => action)).toContain('app_started')

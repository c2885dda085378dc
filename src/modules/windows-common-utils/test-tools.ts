import fs from 'node:fs'
import path from 'node:path'
import { vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import type { InstalledPrinter } from '../../../sim/printers/fresh'
import { changeWindowsState } from '../../../sim/windows/state'

const pc = thisPc()

/** However slow this machine is, no time limit ends a command; a test may wind the clock on. */
export const stopClock = () => vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })

/** The names of the Windows commands that are started meanwhile. */
export async function commandsDuring(act: () => Promise<unknown>): Promise<string[]> {
  const log = path.join(pc.log, 'commands.jsonl')
  fs.writeFileSync(log, '')
  await act()
  const lines = fs.readFileSync(log, 'utf8').split('\n').filter(Boolean)
  return lines.map((line) => JSON.parse(line).command)
}

/** The PC has these printers and no others. Their devices bear their names. */
export function installPrinters(...printers: (Partial<InstalledPrinter> & { name: string })[]) {
  changeWindowsState(pc.windows, 'printers', () =>
    printers.map((one) => ({ driver: one.name, port: 'USB001', ...one })),
  )
}

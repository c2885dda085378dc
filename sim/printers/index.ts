import { execFile } from 'node:child_process'
import path from 'node:path'
import { promisify } from 'node:util'
import { PATIENCE_MS } from '../patience'
import { pcEnvironment, type ShopPc } from '../pc'
import { changeWindowsState } from '../windows/state'
import type { InstalledPrinter } from './fresh'
import {
  type PrintedJob,
  type PrinterNow,
  shopPrinters,
  stateOf,
  takeOut,
} from './print-system.cjs'

export type { PrintedJob, PrinterNow }

// The printers go on while a test has taken over the clock.
const { setTimeout } = globalThis

/** Where the viewer that prints lies in the installation. */
export const VIEWER = 'resources/pdf-viewer/SumatraPDF-3.4.6-32.exe'

/** Sets up one more printer, which is at once ready to print. */
export function installPrinter(pc: ShopPc, printer: InstalledPrinter) {
  changeWindowsState(pc.windows, 'printers', (printers) => [...printers, printer])
  return printerNow(pc, printer.name)
}

/** Does something to a printer: its state, its speed, its delays, its faults. */
export function changePrinter(pc: ShopPc, name: string, change: Partial<InstalledPrinter>) {
  if (change.state) stateOf(change.state)
  changeWindowsState(pc.windows, 'printers', (printers) => {
    const printer = printers.find((one) => one.name === name)
    if (!printer) throw new Error(`this shop has no printer ${name}`)
    Object.assign(printer, change)
  })
  // From now on Windows has time to notice.
  return printerNow(pc, name)
}

/** A printer as it is, its jobs, and what Windows says about it. */
export function printerNow(pc: ShopPc, name: string): PrinterNow {
  const printer = shopPrinters(pc.root).find((one) => one.name === name)
  if (!printer) throw new Error(`this shop has no printer ${name}`)
  return printer
}

/** Prints a PDF with the shop's own viewer; settings as its command line takes them. */
export async function printOut(pc: ShopPc, name: string, file: string, settings = 'noscale') {
  const args = ['-print-to', name, '-silent', '-print-settings', settings, file]
  const env = { ...process.env, ...pcEnvironment(pc) }
  await promisify(execFile)(path.join(pc.program, VIEWER), args, { env })
}

/** What lies in the printer's tray, as soon as it is from so many jobs. */
export async function paperOf(pc: ShopPc, name: string, jobs = 1): Promise<PrintedJob[]> {
  const started = performance.now()
  while (true) {
    const printer = printerNow(pc, name)
    const paper = takeOut(pc.root, name)
    if (paper.length >= jobs) return paper
    if (performance.now() - started > PATIENCE_MS) {
      const state = JSON.stringify(printer)
      throw new Error(`${paper.length} of ${jobs} jobs came out of ${name}: ${state}`)
    }
    await new Promise((resolve) => setTimeout(resolve, 25))
  }
}

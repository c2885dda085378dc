import type { PdfWorkerHost, PrinterWatch } from './collaborators'
import type { ShellContext } from './context'

/** Parts of the program that do not exist yet. Who uses one skips it while it is null. */
export const printerWatch: PrinterWatch | null = null
export const getPdfWorkerHost: (() => PdfWorkerHost) | null = null
export const registerUpdateRequests: ((context: ShellContext) => void) | null = null

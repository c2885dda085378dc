import type { InstalledPrinter, PrinterState } from './fresh'

export interface PrinterNow extends InstalledPrinter {
  state: PrinterState
  connection: 'usb' | 'tcp' | 'wsd' | 'share' | 'virtual'
  papers: string[]
  jobs: Job[]
  /** the instance of Win32_Printer */
  windowsSays: Record<string, unknown>
  /** what the device layer says */
  deviceIsGone: boolean
  /** what printer-watch.exe reports of it */
  helperSays: Record<string, unknown>
}

/** As Get-PrintJob gives it. */
export interface Job {
  Id: number
  DocumentName: string
  JobStatus: string
  PagesPrinted: number
  TotalPages: number
}

/** What came out for one job: the PDF as the printing tool was given it, and what the tool was told. */
export interface PrintedJob {
  file: string
  id: number
  document: string
  printer: string
  /** the pages meant, in their order, and how many of them lie in the tray */
  pageNumbers: number[]
  pagesOut: number
  copies: number
  colour: 'color' | 'monochrome'
  sides: 'simplex' | 'duplex' | 'duplexshort'
  scale: 'noscale' | 'shrink' | 'fit'
  paper: string
  tray?: string
  orientation?: 'portrait' | 'landscape'
  /** percent of each page that lay beyond the sheet, if anything did */
  lost?: number[]
  /** settings that the tool did not understand and left out in silence */
  ignored?: string[]
  submittedAt: string
  printedAt: string
}

export function attachPrinters(): void
export function listedPrinters(root: string): InstalledPrinter[]
export function printFile(
  args: string[],
  root?: string,
): Promise<{ exitCode: number; stderr?: string }>
export function shopPrinters(root: string): PrinterNow[]
/** Refuses what is no state of a printer. */
export function stateOf(name: string): unknown
export function takeOut(root: string, printer: string): PrintedJob[]

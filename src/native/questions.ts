import type * as printService from './print-service'

/** What can be asked about a printer. Each question fails when Windows refuses the answer. */
export type PrintService = typeof printService
export type Arrivals = Awaited<ReturnType<PrintService['watchArrivals']>>

export interface Question {
  id: number
  /** `endWatch` names the question that has begun it */
  ask: keyof PrintService | 'endWatch'
  printerName: string
}

export type Reply =
  | { isReady: true }
  | { id: number; value?: unknown; error?: string }
  /** the watch with this id has noticed a job */
  | { hasCome: number }

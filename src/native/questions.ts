import type { SpoolerJob } from './print-service'

/** What can be asked about a printer. Each question fails when Windows refuses the answer. */
export interface PrintService {
  /** from the spooler itself, which starts no process */
  listActiveJobs(printerName: string): Promise<SpoolerJob[]>
  /** Somebody has paused the printer in Windows: what waits there stays. */
  isPaused(printerName: string): Promise<boolean>
  /** Notices the jobs that a printer gets from now on, however soon they are gone. */
  watchArrivals(printerName: string): Promise<Arrivals>
}

export interface Arrivals {
  hasCome(): boolean
  close(): void | Promise<void>
}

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

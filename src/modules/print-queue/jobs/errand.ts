import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { PrintRun } from '../print-run'
import { isCancelled, isStillWanted } from '../taken-back'
import type { TaskPrintJob } from '../types'
import { countPages, HandOver } from './hand-over'

/** What ties a document on its way to a printer to its order. */
export interface Errand {
  /** tells the next start of the program of it */
  note: HandOver
  /** as Windows counts them */
  pageCount: number
  isWanted: () => boolean
  isCancelled: () => boolean
}

/** For one try of a document that holds these parts of the order. */
export function errandOf(handler: Handler, run: PrintRun, jobs: TaskPrintJob[]): Errand {
  return {
    note: new HandOver(handler, run, jobs),
    pageCount: countPages(jobs),
    isWanted: () => isStillWanted(handler, run.task),
    isCancelled: () => isCancelled(handler, run.task),
  }
}

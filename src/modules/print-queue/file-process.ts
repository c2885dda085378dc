import { notBuilt } from '../../shared/not-built'
import type { OrderItem } from '../../shared/records/print-task'
import type { FileCopies } from '../pdf-worker/protocol'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { FileCheckResult, ResolvedPrintParams } from './types'

/** Looks into the customers' files and makes one document of several. No operation fails for a bad file. */
export const fileProcess = {
  _validatePrintFiles(this: Handler, ...args: [items: OrderItem[]]): Promise<FileCheckResult> {
    return notBuilt('_validatePrintFiles', args)
  },
  _mergePdfFiles(
    this: Handler,
    ...args: [files: FileCopies[], outputPath: string]
  ): Promise<{ success: true; mergedPath: string } | { success: false; error: string }> {
    return notBuilt('_mergePdfFiles', args)
  },
  _resolvePrintParams(this: Handler, ...args: [item: OrderItem]): ResolvedPrintParams {
    return notBuilt('_resolvePrintParams', args)
  },
}

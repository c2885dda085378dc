import { notBuilt } from '../../shared/not-built'
import type { OrderItem } from '../../shared/records/print-task'
import type { FileCopies, PdfValidateResult } from './protocol'

/** Hands PDF work to a process of its own, so that a stranger's file can hold up nothing here. */
export class PdfWorkerHost {
  /** False while no worker can be started; never fails. */
  ensureStarted(): boolean {
    return notBuilt('ensureStarted')
  }
  /** Gives the page count of the written file. */
  processPdf(
    ...args: [
      inputPath: string,
      outputPath: string,
      pageRange: string,
      shrink: string,
      paperSize: string,
      copies: number,
    ]
  ): Promise<number | null> {
    return notBuilt('processPdf', args)
  }
  mergePdfs(...args: [files: FileCopies[], outputPath: string]): Promise<void> {
    return notBuilt('mergePdfs', args)
  }
  /** Gives the path of the written PDF. */
  convertImageToPdf(
    ...args: [imagePath: string, orderItem: OrderItem, tempDir: string]
  ): Promise<string> {
    return notBuilt('convertImageToPdf', args)
  }
  validatePdf(...args: [filePath: string]): Promise<PdfValidateResult> {
    return notBuilt('validatePdf', args)
  }
  dispose(): void {
    notBuilt('dispose')
  }
}

let host: PdfWorkerHost | undefined

export function getPdfWorkerHost(): PdfWorkerHost {
  host ??= new PdfWorkerHost()
  return host
}

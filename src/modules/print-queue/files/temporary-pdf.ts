import os from 'node:os'
import path from 'node:path'
import { ensureDownloadDir } from '../../auto-print/download-dir'
import { noteMade } from '../../auto-print/made-in-this-run'
import { sanitizeFileName } from '../../order/task-paths'

let count = 0

/** A path that no other file has: two printers can prepare parts of one order in the same millisecond. */
export function newTemporaryPdf(folder: string, prefix: string, id: unknown): string {
  const name = `${prefix}_${sanitizeFileName(id)}_${Date.now()}_${++count}.pdf`
  const file = path.join(ensureDownloadDir(path.join(os.tmpdir(), folder)), name)
  noteMade(file)
  return file
}

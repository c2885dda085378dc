import { once } from 'node:events'
import fs from 'node:fs'
import { Worker } from 'node:worker_threads'
import { within } from '../../shared/time-limit'
import { checkPdf } from './check-pdf'
import type { PdfValidateResult, PdfWorkerReply } from './protocol'
import { THREAD_LIMITS, TOO_MUCH } from './thread-limits'
import { WORKER_PROGRAM } from './worker-program'

const PDF_LOAD_TIMEOUT_MS = 60_000

/**
 * The worker's look into a file, for a computer on which no worker can be started at all. A thread of this
 * process does it, which a stranger's file can hold up or fill without harm to the rest. A file that has
 * ended a worker never comes here.
 */
export async function checkInThread(filePath: string): Promise<PdfValidateResult> {
  try {
    // Its text, since threads find no files in a packed archive.
    const program = await fs.promises.readFile(WORKER_PROGRAM, 'utf8')
    const thread = new Worker(program, { eval: true, resourceLimits: THREAD_LIMITS })
    try {
      const answer = once(thread, 'message') as Promise<[PdfWorkerReply]>
      thread.postMessage({ id: 1, type: 'validate', filePath })
      const [reply] = await within(PDF_LOAD_TIMEOUT_MS, answer, [undefined])
      if (reply?.ok) return reply.result as PdfValidateResult
      return damaged('PDF解析超时(60s)，文件可能损坏或过大')
    } finally {
      void thread.terminate()
    }
  } catch (error) {
    // Without a thread the first bytes must do.
    const { code } = error as NodeJS.ErrnoException
    return code === 'ERR_WORKER_OUT_OF_MEMORY' ? damaged(TOO_MUCH) : checkPdf(filePath)
  }
}

const damaged = (error: string): PdfValidateResult => ({
  ok: false,
  errorCode: 'file_corrupted',
  error,
})

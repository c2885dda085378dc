import { once } from 'node:events'
import fs from 'node:fs'
import { Worker } from 'node:worker_threads'
import { within } from '../../shared/time-limit'
import { PdfWork } from './pdf-work'
import type { PdfTasks, PdfTaskType, PdfWorkerReply } from './protocol'
import { THREAD_LIMITS, TOO_MUCH } from './thread-limits'
import { PdfWorkerFailure, readReply } from './worker-failure'
import { WORKER_PROGRAM } from './worker-program'

const TASK_TIMEOUT_MS = 60_000

/**
 * The worker's work, for a computer on which no worker can be started at all. Each request has a thread of this
 * process, which a stranger's file can hold up or fill without harm to the rest. A file that has ended a worker never
 * comes here.
 */
export class PdfThread extends PdfWork {
  async _submit<Type extends PdfTaskType, Result>(
    type: Type,
    task: PdfTasks[Type],
  ): Promise<Result> {
    const thread = await startThread()
    try {
      const answer = once(thread, 'message') as Promise<[PdfWorkerReply]>
      thread.postMessage({ id: 1, type, ...task })
      const [reply] = await within(TASK_TIMEOUT_MS, answer, [undefined])
      if (reply) return readReply(reply) as Result
      throw new PdfWorkerFailure('PDF解析超时(60s)，文件可能损坏或过大', 'refused')
    } catch (error) {
      if (error instanceof PdfWorkerFailure) throw error
      const { code, message } = error as NodeJS.ErrnoException
      throw code === 'ERR_WORKER_OUT_OF_MEMORY'
        ? new PdfWorkerFailure(TOO_MUCH, 'refused')
        : new PdfWorkerFailure(message, 'unavailable')
    } finally {
      void thread.terminate()
    }
  }
}

async function startThread() {
  try {
    // Its text, since threads find no files in a packed archive.
    const program = await fs.promises.readFile(WORKER_PROGRAM, 'utf8')
    return new Worker(program, { eval: true, resourceLimits: THREAD_LIMITS })
  } catch (error) {
    throw new PdfWorkerFailure((error as Error).message, 'unavailable')
  }
}

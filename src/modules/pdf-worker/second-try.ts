import { getPdfWorkerHost, PdfWorkerHost } from './host'
import { PdfThread } from './pdf-thread'
import type { PdfWork } from './pdf-work'
import { causeOf, PdfWorkerFailure } from './worker-failure'

type Request<Answer> = (worker: PdfWork) => Promise<Answer>

/** Asks the PDF worker, or a thread of this process where no worker can be had: that is told first. */
export async function askPdfWorker<Answer>(
  request: Request<Answer>,
  tell?: (failure: PdfWorkerFailure) => void,
): Promise<Answer> {
  try {
    return await askProcess(request)
  } catch (error) {
    if (causeOf(error) !== 'unavailable') throw error
    tell?.(error as PdfWorkerFailure)
    return request(new PdfThread())
  }
}

/**
 * When the worker ends meanwhile, nobody knows which of its files was to blame: the request is made once more, alone
 * with a worker of its own. Who ends that one, too, is harmful.
 */
async function askProcess<Answer>(request: Request<Answer>) {
  try {
    return await request(getPdfWorkerHost())
  } catch (error) {
    if (causeOf(error) === 'ended') return askAlone(request)
    throw error
  }
}

async function askAlone<Answer>(request: Request<Answer>) {
  const host = new PdfWorkerHost()
  try {
    await makeSure(host)
    return await request(host)
  } catch (error) {
    if (causeOf(error) !== 'ended') throw error
    throw new PdfWorkerFailure('无法处理，文件可能损坏或过大', 'harmful')
  } finally {
    host.dispose()
  }
}

/** Where security software ends every worker, no file is to blame. */
async function makeSure(host: PdfWorkerHost) {
  try {
    await host.validatePdf('')
  } catch (error) {
    throw new PdfWorkerFailure((error as Error).message, 'unavailable')
  }
}

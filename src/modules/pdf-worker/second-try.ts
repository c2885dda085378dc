import { getPdfWorkerHost, PdfWorkerHost } from './host'
import { causeOf, PdfWorkerFailure } from './worker-failure'

type Request<Answer> = (host: PdfWorkerHost) => Promise<Answer>

/**
 * Asks the PDF worker. When it ends meanwhile, nobody knows which of its files was to blame: the request is
 * made once more, alone with a worker of its own. Who ends that one, too, is harmful.
 */
export async function askPdfWorker<Answer>(request: Request<Answer>): Promise<Answer> {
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

import type { PdfWorkerReply } from './protocol'

/**
 * What a request to the PDF worker came to grief over:
 * - `unavailable`: no worker can be had
 * - `ended`: it ended, or had to be ended, while it had this request and perhaps others
 * - `unwritten`: the disk did not take the result
 * - `refused`: the file, or what was ordered of it
 * - `harmful`: the file has ended one worker after the other
 */
export type FailureCause = 'unavailable' | 'ended' | 'unwritten' | 'refused' | 'harmful'

export class PdfWorkerFailure extends Error {
  constructor(
    message: string,
    readonly failedOver: FailureCause,
  ) {
    super(message)
  }
}

/** What a worker has answered. */
export function readReply(reply: PdfWorkerReply): unknown {
  if (reply.ok) return reply.result ?? reply.pageCount
  const failedOver = reply.isUnwritten ? 'unwritten' : 'refused'
  throw new PdfWorkerFailure(reply.error || 'pdf worker 处理失败', failedOver)
}

export const causeOf = (error: unknown): FailureCause | undefined =>
  error instanceof PdfWorkerFailure ? error.failedOver : undefined

/** Another try, with whatever worker, would end in the same way. */
export const isFilesFault = (error: unknown): boolean =>
  ['refused', 'harmful'].includes(causeOf(error) ?? '')

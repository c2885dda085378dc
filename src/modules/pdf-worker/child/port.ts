import type { PdfWorkerReply } from '../protocol'

/** The way to the program that sends the requests, whatever carries the messages. */
export interface Port {
  onMessage(handler: (message: unknown) => void): void
  post(reply: PdfWorkerReply): void
}

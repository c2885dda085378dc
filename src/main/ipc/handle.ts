import { ipcMain } from 'electron'
import { mayAsk } from '../../modules/base/keep-in-place'

type Request = (...values: never[]) => unknown

/** One handler for every channel of `Requests`; it may answer at once or later. */
export type Handlers<Requests> = {
  [Channel in keyof Requests]: Requests[Channel] extends Request
    ? (
        ...values: Parameters<Requests[Channel]>
      ) => ReturnType<Requests[Channel]> | Promise<ReturnType<Requests[Channel]>>
    : never
}

/**
 * Answers the pages' requests of one domain. Name the domain, as in `handleRequests<QueueRequests>`,
 * and a missing handler does not compile. A handler that fails lets the page's call reject, and so does
 * a request that its page may not make.
 */
export function handleRequests<Requests = never>(handlers: Handlers<Requests>): void {
  for (const [channel, handler] of Object.entries<(...values: never[]) => unknown>(handlers)) {
    ipcMain.handle(channel, (event, ...values) => {
      if (!mayAsk(event, channel)) throw new Error(`This page may not ask for ${channel}`)
      return handler(...(values as never[]))
    })
  }
}

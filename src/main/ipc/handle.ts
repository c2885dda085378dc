import { ipcMain } from 'electron'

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
 * Answers the page's requests of one domain. Name the domain, as in `handleRequests<QueueRequests>`,
 * and a missing handler does not compile. A handler that fails lets the page's call reject.
 */
export function handleRequests<Requests = never>(handlers: Handlers<Requests>): void {
  for (const [channel, handler] of Object.entries<(...values: never[]) => unknown>(handlers)) {
    ipcMain.handle(channel, (_event, ...values) => handler(...(values as never[])))
  }
}

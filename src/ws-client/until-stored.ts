import { delay } from '../shared/time-limit'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'

/** Another program holds the stored orders: they may print as soon as it lets go. */
const HELD_PAUSE_MS = 100
/** The disk refuses to write. */
const DISK_PAUSE_MS = 5000

/**
 * Repeats a change of the store until it is on disk: nobody would ask for it again. Fails when the client ends,
 * whose successor begins anew.
 */
export async function untilStored<Result>(
  { offlineMessages }: Client,
  change: () => Promise<Result>,
): Promise<Result> {
  for (let tries = 1; ; tries++) {
    try {
      return await change()
    } catch (error) {
      if (tries === 1) console.error('[WebSocket] 任务数据未能写入，继续重试:', error)
      // Errors of the disk have a code.
      await delay((error as NodeJS.ErrnoException).code ? DISK_PAUSE_MS : HELD_PAUSE_MS)
      if (offlineMessages.isEnded) throw error
    }
  }
}

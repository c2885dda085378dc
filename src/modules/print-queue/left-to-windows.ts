import { isOlder } from '../../shared/recent'
import type { PrintTask } from '../../shared/records/print-task'
import { isHandedOver } from './hand-over'

/** So long a short order takes to come out. */
const USUAL_PRINT_MS = 30_000

/**
 * An order that still waits for its paper although Windows has had all of it for a while: it comes out without
 * this program, and the next start sees it through. Nobody has to wait for it.
 */
export function isLeftToWindows(task: PrintTask): boolean {
  const times = (task.handedOver ?? []).flatMap(({ isWhole, wholeSince }) =>
    isWhole ? Date.parse(wholeSince ?? task.startedAt ?? '') : [],
  )
  return times.length > 0 && isHandedOver(task) && isOlder(Math.max(...times), USUAL_PRINT_MS)
}

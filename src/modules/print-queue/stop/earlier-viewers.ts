import type { HandedOverJob } from '../../../shared/records/print-task'
import { runCommand } from '../../base/windows-command'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import { endViewerProcess, VIEWER } from '../jobs/pdf-viewer'

/** Each look at the name of a process starts one. */
const NAME_HOLDS_MS = 10_000

/** of the viewers that an earlier run of the program has started; undefined when Windows does not tell */
const names = new WeakMap<HandedOverJob, { at: number; isViewer: Promise<boolean | undefined> }>()

/**
 * Whether the viewer that an earlier run has started for a document is still there. Windows gives the number of one
 * that has ended to any other program. Where nobody can tell it counts as there.
 */
export async function isAtWork(handler: Handler, note: HandedOverJob): Promise<boolean> {
  if (!isRunning(handler, note.viewer)) return false
  const now = performance.now()
  let name = names.get(note)
  if (!name || now - name.at > NAME_HOLDS_MS) {
    name = { at: now, isViewer: isCalledViewer(note.viewer) }
    names.set(note, name)
  }
  return (await name.isViewer) !== false
}

/** At once, and so without its name. An earlier version did not note which one it was. */
export const mayBeAtWork = (handler: Handler, { viewer }: HandedOverJob) =>
  viewer === undefined || isRunning(handler, viewer)

/** Never ends another program. Tells whether it was at work, and is not any more. */
export async function endViewer(handler: Handler, note: HandedOverJob): Promise<boolean> {
  const { viewer } = note
  if (
    !isRunning(handler, viewer) ||
    !(await isCalledViewer(viewer)) ||
    !(await endViewerProcess(viewer))
  )
    return false
  names.delete(note)
  return true
}

async function isCalledViewer(pid: number): Promise<boolean | undefined> {
  const found = await runCommand('tasklist', ['/fo', 'csv', '/nh', '/fi', `pid eq ${pid}`])
  return found.success ? found.stdout.includes(VIEWER) : undefined
}

function isRunning({ _handOvers }: Handler, pid: number | undefined): pid is number {
  // This run may have got its number for a viewer of its own.
  if (pid === undefined || _handOvers.isUnderWay(pid)) return false
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // An earlier run may have had more rights.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

import type { HandedOverJob } from '../../shared/records/print-task'
import { runCommand } from '../base/windows-command'
import { endProcess, isStartedHere, VIEWER } from './pdf-viewer'

/** Each look at the name of a process starts one. */
const NAME_HOLDS_MS = 10_000
/** So long it may take from the end of a viewer until its job is listed. */
export const ENTER_LIMIT_MS = 10_000

interface Sighting {
  /** when the name of its process was asked for */
  askedAt: number
  /** undefined when Windows does not tell */
  isViewer: Promise<boolean | undefined>
  lastSeenAt: number
}
/** of the viewers that an earlier run of the program has started */
const sightings = new WeakMap<HandedOverJob, Sighting>()

/**
 * Whether something may still come from the viewer that an earlier run has started for a document. Windows gives
 * the number of one that has ended to any other program. Where nobody can tell it counts as there.
 */
export async function isAtWork(note: HandedOverJob): Promise<boolean> {
  const now = performance.now()
  const before = sightings.get(note)
  if (!isRunning(note.viewer)) return isJustOver(before, now)
  const isFresh = before && now - before.askedAt < NAME_HOLDS_MS
  const { askedAt, isViewer } = isFresh
    ? before
    : { askedAt: now, isViewer: isCalledViewer(note.viewer) }
  if ((await isViewer) === false) return isJustOver(before, now)
  sightings.set(note, { askedAt, isViewer, lastSeenAt: now })
  return true
}

/** At once, and so without its name. An earlier version did not note which one it was. */
export const mayBeAtWork = ({ viewer }: HandedOverJob) => viewer === undefined || isRunning(viewer)

/** Never ends another program. Tells whether it was at work, and is not any more. */
export async function endViewer(note: HandedOverJob): Promise<boolean> {
  const { viewer } = note
  if (!isRunning(viewer) || !(await isCalledViewer(viewer)) || !(await endProcess(viewer)))
    return false
  sightings.delete(note)
  return true
}

const isJustOver = (sighting: Sighting | undefined, now: number) =>
  sighting !== undefined && now - sighting.lastSeenAt < ENTER_LIMIT_MS

async function isCalledViewer(pid: number): Promise<boolean | undefined> {
  const found = await runCommand('tasklist', ['/fo', 'csv', '/nh', '/fi', `pid eq ${pid}`])
  return found.success ? found.stdout.includes(VIEWER) : undefined
}

function isRunning(pid: number | undefined): pid is number {
  if (pid === undefined || isStartedHere(pid)) return false
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // An earlier run may have had more rights.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/*
 * Holds the jobs and the pause state that the page shows, filled in two ways: `fetchQueue` asks
 * the main process for a snapshot, and `updateFromEventData` takes what it reports by itself. Both
 * leave the conversion to the print-job functions. `retryJob` and `topJob` go through `ask`, which
 * turns a refusal into an error; `deleteJob` makes its own request. A refused request leaves the
 * list as it was.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import type { MainEvents, QueueUpdate } from '../../src/shared/bridge/events'
import type { CloudId } from '../../src/shared/records/cloud'
import type { QueueBoard } from '../../src/shared/records/queue-data'
import type { QueueReply } from '../../src/shared/records/queue-replies'
import { bridge, bridgeHas } from '../bridge'
import { t } from '../i18n'
import {
  finishedJobs,
  isFinished,
  jobsOfBoard,
  type PrintJob,
  queuedJobs,
  withinBounds,
} from './print-job'

type Told = MainEvents['auto-print-queue-updated'] | { data?: Partial<QueueBoard> }

/** The page's copy of the print board. The list is replaced as a whole, never changed in its place. */
export const usePrintQueueStore = defineStore('printQueue', () => {
  // A shallow ref notices a new array and nothing deeper, so a push or a change to one job would
  // not reach the page.
  const jobs = shallowRef<PrintJob[]>([])
  const isLoading = ref(false)
  const isPaused = ref(false)
  const autoPrintEnabled = ref(false)
  const processingJobs = computed(() => jobs.value.filter(({ status }) => status === 'processing'))

  function setPauseState(paused: boolean) {
    isPaused.value = paused
    autoPrintEnabled.value = !paused
  }
  const togglePause = (paused: boolean) => {
    isPaused.value = paused
  }

  async function fetchQueue({ silent = false } = {}): Promise<void> {
    if (!bridgeHas('getAllQueueAndRecords')) {
      console.warn('[PrintQueue] the main process offers no queue')
      return
    }
    // Decided before the request, so the `finally` lowers the flag only if this call raised it. A
    // board that already has jobs is refreshed without the loading state.
    const isVisible = !silent && jobs.value.length === 0
    if (isVisible) isLoading.value = true
    try {
      const snapshot = await bridge.getAllQueueAndRecords()
      // A refused or empty answer keeps the last known board and pause state.
      if (!snapshot?.success || !snapshot.data) return
      jobs.value = jobsOfBoard(snapshot.data)
      setPauseState(snapshot.data.isPaused)
    } catch (error) {
      console.error('[PrintQueue] the queue cannot be read:', error)
    } finally {
      if (isVisible) isLoading.value = false
    }
  }

  function updateFromEventData(told?: Told) {
    try {
      if (!told) return
      // An event with a `queue` array is an update that may lack records; anything else is read as
      // a whole board.
      if ('queue' in told && Array.isArray(told.queue)) jobs.value = jobsOf(told)
      else jobs.value = jobsOfBoard(boardIn(told))
      const { isPaused: paused } = boardIn(told)
      // False is an answer, undefined is none: an event that does not mention the pause leaves it
      // alone.
      if (paused !== undefined) setPauseState(paused)
    } catch (error) {
      console.error('[PrintQueue] an event of the queue cannot be read:', error)
    }
  }

  /** A task that stands in the queue and in the records shows once, as the queue has it. */
  function jobsOf({ queue, records }: QueueUpdate): PrintJob[] {
    // The queue of an event may hold finished tasks too, so more states are accepted than from a
    // snapshot.
    const active = queuedJobs(queue, ['processing', 'completed', 'failed'])
    // Without records in the event, the finished jobs already on the board are carried over,
    // completed before failed.
    const finished = records
      ? finishedJobs(records.success, records.partial, records.failed)
      : ofStatus('completed', 'failed')
    // The active jobs come first, so their version is the one that stays. `add` returns the set,
    // which lets one expression both test and mark an id.
    const seen = new Set<CloudId>()
    return withinBounds(
      [...active, ...finished].filter(({ id }) => !seen.has(id) && Boolean(seen.add(id))),
    )
  }
  const ofStatus = (...states: PrintJob['status'][]) =>
    states.flatMap((state) => jobs.value.filter(({ status }) => status === state))

  const find = (id: CloudId) => jobs.value.find((job) => job.id === id)

  /** Fails with a text for the operator. */
  async function ask(
    operation: 'retryJob' | 'topJob',
    id: CloudId,
    refusal: string,
  ): Promise<QueueReply> {
    try {
      // Looks on the board before it asks, so an unknown id sends nothing.
      if (!find(id)) throw new Error(t('print.taskNotFound'))
      if (!bridgeHas(operation)) throw new Error(t('print.mainProcessApiUnavailable'))
      const reply = await bridge[operation](String(id))
      if (reply?.success) return reply
      // The main process's own message is preferred; `refusal` serves when it gives none.
      throw new Error(reply?.message || refusal)
    } catch (error) {
      console.warn(`[PrintQueue] ${operation} ${id}:`, error)
      throw error
    }
  }

  async function retryJob(id: CloudId): Promise<QueueReply> {
    const reply = await ask('retryJob', id, t('print.retryFailed'))
    // The status is checked again because an event may have moved the job on during the request:
    // one already 'processing' stays so. Clearing `record` keeps a retried partial or failed mark
    // from lingering.
    jobs.value = jobs.value.map((job) =>
      job.id === id && job.status === 'failed'
        ? { ...job, status: 'received', record: undefined, error: undefined, progress: 0 }
        : job,
    )
    return reply
  }

  // Changes nothing in the list here; a new order arrives with a snapshot or an event.
  const topJob = (id: CloudId) => ask('topJob', id, t('print.pinFailed'))

  /** Fails, and keeps the job, when the main process refuses. */
  async function deleteJob(id: CloudId): Promise<void> {
    const job = find(id)
    if (!job) return console.warn('[PrintQueue] no such job to delete:', id)
    // A finished job from an event's queue has no `record`, so its status names the list: 'failed'
    // for a failed one, 'success' for a completed one.
    const taskType = isFinished(job)
      ? (job.record ?? (job.status === 'failed' ? 'failed' : 'success'))
      : 'received'
    if (bridgeHas('deleteQueueTask')) {
      // A rejected call becomes undefined and so takes the same path as a refusal, with the
      // general text for the operator.
      const reply = await bridge
        .deleteQueueTask({ taskId: String(id), taskType })
        .catch((error) => {
          console.error('[PrintQueue] a job is not deleted:', id, error)
          return undefined
        })
      if (!reply?.success) {
        throw new Error(reply?.message || reply?.error || t('print.opFailedRetry'))
      }
    } else console.warn('[PrintQueue] a job is removed here only:', id)
    // It may have come back to its printer meanwhile.
    jobs.value = jobs.value.filter((other) => other.id !== id || !isFinished(other))
  }

  return {
    jobs,
    isLoading,
    isPaused,
    autoPrintEnabled,
    processingJobs,
    setPauseState,
    togglePause,
    fetchQueue,
    updateFromEventData,
    retryJob,
    topJob,
    deleteJob,
  }
})

/** A snapshot comes with or without its envelope. */
const boardIn = (told: Told): Partial<QueueBoard> =>
  (('data' in told && told.data) || told) as Partial<QueueBoard>

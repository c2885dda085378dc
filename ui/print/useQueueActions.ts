import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { CloudId } from '../../src/shared/records/cloud'
import { useAction } from '../actions'
import { bridge, bridgeHas } from '../bridge'
import { confirmed, notice, reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { isFault, type PrintJob } from '../stores/print-job'
import { usePrintQueueStore } from '../stores/print-queue'
import { isWaiting } from './job-lanes'
import { titleOf } from './useJobDisplay'
import type { useQueueFilters } from './useQueueFilters'

type Filters = ReturnType<typeof useQueueFilters>

/** What the operator does to the queue. */
export function useQueueActions({ activeTab, filteredJobs, endSearch }: Filters) {
  const queue = usePrintQueueStore()

  async function togglePause() {
    const isPausing = queue.autoPrintEnabled
    if (isPausing && !(await isPauseMeant())) return
    try {
      const operation = isPausing ? 'pauseAutoPrintQueue' : 'resumeAutoPrintQueue'
      const reply = bridgeHas(operation) ? await bridge[operation]() : { success: true }
      if (!reply?.success) throw new Error(reply?.message)
    } catch (error) {
      console.error('[PrintBoard] the queue goes on as it was:', error)
      return toast.error(t('print.opFailedRetry'))
    }
    queue.togglePause(isPausing)
    queue.autoPrintEnabled = !isPausing
    await notice({
      title: t('common.info'),
      text: isPausing ? pausedText(queue.processingJobs) : t('layout.queueResumed'),
      type: isPausing ? 'warning' : 'success',
    })
  }

  async function clearQueue() {
    const tab = activeTab.value
    if (tab === 'received') return toast.warning(t('print.clearPendingNotAllowed'))
    endSearch()
    if (!filteredJobs.value.length) return toast.info(t('print.clearNone'))
    const seen = new Set(filteredJobs.value.map(({ id }) => id))
    const type = t(tab === 'failed' ? 'print.taskFailed' : 'print.taskCompleted')
    const isMeant = await confirmed({
      title: t('common.info'),
      text: t('print.clearAllConfirm', { type }),
      yes: t('print.clearQueue'),
      type: 'warning',
      isDangerous: true,
    })
    if (!isMeant) return
    // An order that has failed while the question stood open was not meant: nobody has seen it yet.
    if (filteredJobs.value.some((job) => !seen.has(job.id) && isFault(job))) {
      return toast.error(t('print.opFailedRetry'))
    }
    try {
      // The finished jobs stand in two lists; the second is cleared only after the first.
      const reply = await clear(tab)
      const last = tab === 'success' && reply?.success ? await clear('partial') : reply
      if (last?.success) toast.success(t('print.clearDone'))
      else toast.error(last?.error || t('print.clearFailed'))
    } catch (error) {
      console.error('[PrintBoard] the records are not cleared:', error)
      const detail = reasonOf(error, t('common.unknownError'))
      toast.error(t('print.clearOpFailed', { detail }))
    }
  }

  async function deleteJob(id: CloudId, status: PrintJob['status']) {
    const refuse = () => toast.warning(t('print.deletePendingNotAllowed'))
    if (status === 'received') return refuse()
    const isMeant = await confirmed({
      title: t('common.info'),
      text: t('print.deleteTaskConfirm'),
      yes: t('print.deleteTask'),
      type: 'warning',
      isDangerous: true,
    })
    if (!isMeant) return
    // A failed order goes back to its printer by itself, also while the question stands open.
    if (queue.jobs.some((job) => job.id === id && isWaiting(job))) return refuse()
    try {
      await queue.deleteJob(id)
      toast.success(t('settings.deleteSuccess'))
    } catch (error) {
      toast.error(reasonOf(error, t('print.opFailedRetry')))
      await queue.fetchQueue({ silent: true })
    }
  }

  /** What is asked of a job is asked once; other jobs need not wait. The store notes why it failed. */
  const asked = new Set<CloudId>()
  const ask =
    (act: (id: CloudId) => Promise<unknown>, success: MessageKey, failure: MessageKey) =>
    async (id: CloudId) => {
      if (asked.has(id)) return
      asked.add(id)
      await act(id).then(
        () => toast.success(t(success)),
        () => toast.error(t(failure)),
      )
      asked.delete(id)
    }

  return {
    togglePause: useAction(togglePause).run,
    clearQueue: useAction(clearQueue).run,
    deleteJob: useAction(deleteJob).run,
    retryJob: ask(queue.retryJob, 'print.retryQueued', 'print.retryFailed'),
    topJob: ask(queue.topJob, 'print.moveToTop', 'print.pinFailed'),
  }
}

const isPauseMeant = () =>
  confirmed({
    title: t('print.pauseConfirmTitle'),
    text: t('print.pauseConfirmMsg'),
    yes: t('print.pauseConfirmBtn'),
    type: 'warning',
  })

/** What a printer has already got comes out all the same. */
function pausedText(printing: PrintJob[]) {
  if (!printing.length) return t('layout.queuePaused')
  return t('print.pausePartialMsg', { jobNames: printing.map(titleOf).join('、') })
}

const clear = async (tab: string) =>
  bridgeHas('clearQueueTasks') ? bridge.clearQueueTasks(tab) : undefined

import { computed, onUnmounted, ref, watch } from 'vue'
import type { PrintJob } from '../stores/print-job'
import { usePrintQueueStore } from '../stores/print-queue'
import { usePrinterStore } from '../stores/printer'
import { isWaiting, lanesOf, matches } from './job-lanes'

export type Tab = 'received' | 'success' | 'failed'

const TYPING_PAUSE = 250

const belongs: Record<Tab, (job: PrintJob) => boolean> = {
  received: isWaiting,
  success: ({ status }) => status === 'completed',
  failed: ({ status }) => status === 'failed',
}

/** Which jobs the board shows. */
export function useQueueFilters() {
  const queue = usePrintQueueStore()
  const printers = usePrinterStore()

  const activeTab = ref<Tab>('received')
  /** what stands in the search field */
  const searchKeyword = ref('')
  /** what is searched for */
  const debouncedSearchKeyword = ref('')

  let timer: number | undefined
  watch(searchKeyword, (text) => {
    clearTimeout(timer)
    timer = window.setTimeout(() => {
      debouncedSearchKeyword.value = text
    }, TYPING_PAUSE)
  })
  onUnmounted(() => clearTimeout(timer))

  const counted = (tab: Tab) => computed(() => queue.jobs.filter(belongs[tab]).length)

  const found = (jobs: PrintJob[]) => {
    const keyword = debouncedSearchKeyword.value
    return keyword.trim() ? jobs.filter((job) => matches(job, keyword)) : jobs
  }
  const filteredJobs = computed(() => {
    const jobs = queue.jobs.filter(belongs[activeTab.value])
    return activeTab.value === 'received' ? jobs : found(jobs)
  })
  const swimlaneGroups = computed(() => {
    const jobs = queue.jobs.filter(isWaiting)
    return lanesOf(found(jobs), printers.printers, printers.photoPrinters, jobs)
  })

  function switchTab(tab: Tab) {
    activeTab.value = tab
    searchKeyword.value = ''
  }

  function endSearch() {
    searchKeyword.value = ''
    debouncedSearchKeyword.value = ''
  }

  return {
    activeTab,
    searchKeyword,
    debouncedSearchKeyword,
    pendingCount: counted('received'),
    successCount: counted('success'),
    failedCount: counted('failed'),
    filteredJobs,
    swimlaneGroups,
    switchTab,
    endSearch,
  }
}

/*
 * Pages through the terminal's own log under a filter. The query reads filterLocal at the moment
 * it runs, so the actions change the filter first and then ask the log for page 1.
 */
import { computed, reactive } from 'vue'
import type { LogEntry } from '../../src/shared/records/operation-log'
import { bridge } from '../bridge'
import { t } from '../i18n'
import { LEVELS } from './labels'
import { bothDays, usePagedLog } from './paged-log'

/**
 * A function, so that each reset gets a fresh dateRange array instead of sharing one.
 */
const noFilter = () => ({ level: '', keyword: '', dateRange: [] as string[] })

/** What this terminal has noted itself. */
export function useLocalLogs() {
  const filterLocal = reactive(noFilter())
  const log = usePagedLog<LogEntry>(
    async (page, pageSize) => {
      // Empty values stay out of the request: a level of '' adds no level key, and both dates go
      // together or not at all.
      const { level, keyword, dateRange } = filterLocal
      const days = bothDays(dateRange)
      const answer = await bridge.queryLocalLogs({
        page,
        pageSize,
        ...(level && { level }),
        ...(keyword && { keyword }),
        ...(days && { startDate: days[0], endDate: days[1] }),
      })
      return { list: answer?.items ?? [], total: answer?.total ?? 0 }
    },
    () => t('logs.localFetchFailed'),
  )

  return {
    filterLocal,
    log,
    levelOptions: computed(() => LEVELS.map(({ value, label }) => ({ value, label: t(label) }))),
    // Counts the loaded entries only, not the whole total.
    countLocalByLevel: (level: string) =>
      log.list.value.filter((entry) => entry.level === level).length,
    resetLocal() {
      Object.assign(filterLocal, noFilter())
      return log.changePage(1)
    },
    // Choosing the active level again clears it, which brings back entries of all levels.
    toggleLevel(level: string) {
      filterLocal.level = filterLocal.level === level ? '' : level
      return log.changePage(1)
    },
  }
}
export type LocalLogs = ReturnType<typeof useLocalLogs>

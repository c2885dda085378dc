import { RECORD_TYPES, type RecordsData, type RecordType } from '../../shared/records/queue-data'
import { getLocalLogger, LOG_ACTIONS } from '../local-logger'
import type { UnifiedQueueManager } from '../unified-queue-manager'

/** Changes of the records, by the same rules as those of the queue. */
export const recordChanges = {
  /** Tells whether there was such an entry. */
  async removeFromRecords(
    this: UnifiedQueueManager,
    taskId: string,
    recordType: RecordType,
  ): Promise<boolean> {
    if (!RECORD_TYPES.includes(recordType)) return false
    const entries = this.records[recordType]
    const index = entries.findIndex((entry) => entry.id === taskId)
    if (index < 0) return false
    entries.splice(index, 1)
    await saveAndPush(this)
    return true
  },

  async clearRecords(
    this: UnifiedQueueManager,
    type: RecordType | 'all' = 'all',
  ): Promise<{ success: true }> {
    for (const list of RECORD_TYPES) {
      if (type === list || type === 'all') this.records[list] = []
    }
    await saveAndPush(this)
    getLocalLogger().info(LOG_ACTIONS.RECORDS_CLEARED, { type, detail: '用户清空历史记录' })
    return { success: true }
  },

  /** Replaces all records. The caller tells the page. */
  async writeRecordsData(
    this: UnifiedQueueManager,
    data: Partial<RecordsData>,
  ): Promise<{ success: true }> {
    this.syncRecordsData(data)
    await this.recordsFile.save()
    return { success: true }
  },

  /** Replaces the records in memory only, for a caller that has written the file itself. */
  syncRecordsData(this: UnifiedQueueManager, records?: Partial<RecordsData>): void {
    this.records = {
      success: records?.success ?? [],
      partial: records?.partial ?? [],
      failed: records?.failed ?? [],
      lastUpdated: records?.lastUpdated ?? new Date().toISOString(),
    }
  },
}

async function saveAndPush(store: UnifiedQueueManager) {
  store.records.lastUpdated = new Date().toISOString()
  await store.recordsFile.save()
  store.notifyRecordsUpdate()
}

/*
 * Pages through the pushes the cloud has logged for this device, and prepares the choices for
 * filtering them. The query reads filterRemote when it runs, so each action writes the filter
 * before it asks the log to load. The success and failure counts are derived from the loaded rows
 * and follow them.
 */
import { computed, reactive } from 'vue'
import { getOrderPushLogList, type PushLogRow } from '../api/push-log'
import { askDeviceId } from '../bridge'
import { t } from '../i18n'
import { getMessageTypeText, getPushTypeText } from './formatters'
import { MESSAGE_GROUPS, PUSH_TYPES } from './labels'
import { bothDays, usePagedLog } from './paged-log'

const noFilter = () => ({
  pushType: undefined as number | undefined,
  messageType: '',
  dateRange: [] as string[],
})

/** What the cloud has pushed to this terminal. */
export function useRemoteLogs() {
  const filterRemote = reactive(noFilter())
  const log = usePagedLog<PushLogRow>(
    async (page, page_size) => {
      // A push type of undefined or 0 and a message type of '' add no key to the request, so the
      // cloud gets only filters that are set.
      const { pushType, messageType, dateRange } = filterRemote
      const days = bothDays(dateRange)
      // If the device id cannot be had, the query still goes out, with an empty id.
      const { data } = await getOrderPushLogList({
        page,
        page_size,
        device_unique_id: await askDeviceId().catch(() => ''),
        ...(pushType && { push_type: pushType }),
        ...(messageType && { message_type: messageType }),
        ...(days && { start_date: days[0], end_date: days[1] }),
      })
      // Anything but an array becomes an empty list, so the counts below can always filter it.
      return { list: Array.isArray(data?.list) ? data.list : [], total: data?.total ?? 0 }
    },
    () => t('logs.remoteFetchFailed'),
  )

  // Number() lets a result of '1' count like 1. Only loaded rows are counted, so the sum can be
  // far below the total.
  const countResult = (result: number) =>
    log.list.value.filter((row) => Number(row.workerman_result) === result).length

  return {
    filterRemote,
    log,
    successCountRemote: computed(() => countResult(1)),
    failCountRemote: computed(() => countResult(2)),
    pushTypeOptions: computed(() =>
      PUSH_TYPES.map(({ value }) => ({ value, label: getPushTypeText(value) })),
    ),
    messageTypeGroups: computed(() =>
      MESSAGE_GROUPS.map(({ label, codes }) => ({
        label: t(label),
        options: codes.map((value) => ({ value, label: getMessageTypeText(value) })),
      })),
    ),
    // Assigning into the same reactive object keeps the page's bindings to filterRemote alive.
    resetRemote() {
      Object.assign(filterRemote, noFilter())
      return log.changePage(1)
    },
    choosePushType(pushType: number | undefined) {
      filterRemote.pushType = pushType
      return log.changePage(1)
    },
    chooseMessageType(messageType: string) {
      filterRemote.messageType = messageType
      return log.fetch()
    },
  }
}
export type RemoteLogs = ReturnType<typeof useRemoteLogs>

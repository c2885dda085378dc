import type { MainEvents } from '../../src/shared/bridge/events'
import { isRecent } from '../../src/shared/recent'
import { bridge } from '../bridge'
import { keepText, keptText } from '../browser-storage'
import { toast } from '../feedback'
import { t } from '../i18n'
import { useBusinessHoursStore } from '../stores/business-hours'

const DAY = 24 * 60 * 60 * 1000
const LAST_TOLD = 'store_status_last_notify_time'

/** The operator hears at most once a day that the store has opened, and once that it has closed. */
function mayBeTold(isOpen: boolean): boolean {
  try {
    const told = JSON.parse(keptText(LAST_TOLD) || '{}')
    const direction = isOpen ? 'openAt' : 'closeAt'
    if (told[direction] && isRecent(told[direction], DAY)) return false
    keepText(LAST_TOLD, JSON.stringify({ ...told, [direction]: Date.now() }))
    return true
  } catch {
    return true
  }
}

type StoreStatus = MainEvents['store-status-changed']

/** Takes over the hours that the order server tells, and says when they open or close the store. */
export function takeStoreStatus({ business_hours_mode, business_hours, reason }: StoreStatus) {
  const hours = useBusinessHoursStore()
  const wasOpen = hours.isStoreOpenNow()
  hours.loadFromStoreConfig({
    business_hours_mode: business_hours_mode ?? hours.storeBusinessHoursMode,
    business_hours: business_hours ?? hours.rawStoreBusinessHours ?? undefined,
  })
  const isOpen = hours.isStoreOpenNow()
  if (isOpen === wasOpen) return

  const state = t(isOpen ? 'settings.acceptingOrders' : 'settings.notAcceptingOrders')
  const detail = { state, reason: reason || t('settings.wsNotification') }
  void bridge
    .writeLocalLog('STORE_STATUS_CHANGED', t('settings.storeStatusChangeLog', detail))
    .catch((error) => console.warn('[Settings] not in the operation log:', error))
  if (!mayBeTold(isOpen)) return
  const word = t(isOpen ? 'settings.storeOpenStatus' : 'settings.storeClosedStatus')
  toast.info(t('settings.storeStatusChangedMsg', { state: word, reason: reason || '' }))
}

import { defineStore } from 'pinia'
import { ref } from 'vue'
import type { BusinessHoursSlot, FileConfig } from '../../src/shared/records/cloud'
import { t } from '../i18n'

const DAY = 24 * 60
/** What counts where the cloud names no hours. */
const USUAL = { start: '09:00', end: '18:00' }

type Hours = FileConfig['business_hours']

/** Minutes of the day. A full hour may come as its number. */
function minutesOf(time: string | number) {
  const [hours, minutes = 0] = String(time).split(':').map(Number)
  return (hours ?? Number.NaN) * 60 + minutes
}
const clock = () => new Date().getHours() * 60 + new Date().getMinutes()

const isSlot = (hours: Hours | null): hours is BusinessHoursSlot =>
  typeof hours?.start === 'string' && typeof hours.end === 'string'

/** The first slot of the first day. */
function firstSlot(hours: Hours | null): Partial<BusinessHoursSlot> | undefined {
  const [first] = Object.values(hours ?? {})
  return Array.isArray(first) ? first[0] : undefined
}

/** Whether the store takes orders, and until when. It is open all day until the cloud says otherwise. */
export const useBusinessHoursStore = defineStore('businessHours', () => {
  /** 1 open all day, 2 open within the hours, 3 paused */
  const storeBusinessHoursMode = ref(1)
  const rawStoreBusinessHours = ref<Hours | null>(null)
  const config = ref({ enabled: false, ...USUAL })

  /** Whoever shows the answers below follows the time from one `renew` to the next. */
  const lastSeen = ref(clock())
  const renew = () => {
    lastSeen.value = clock()
  }
  function minutesNow() {
    void lastSeen.value
    return clock()
  }

  function isStoreOpenNow(): boolean {
    const hours = rawStoreBusinessHours.value
    if (storeBusinessHoursMode.value === 3) return false
    if (storeBusinessHoursMode.value !== 2 || !hours) return true
    const whole = hours as Partial<BusinessHoursSlot>
    const monday = (hours as Record<string, BusinessHoursSlot[]>)['1']?.[0]
    const start = minutesOf(whole.start || monday?.start || USUAL.start)
    const end = minutesOf(whole.end || monday?.end || USUAL.end)
    const now = minutesNow()
    return start <= now && now < end
  }

  /** How long until the store closes or opens; empty when it does neither. */
  function calculateNextChangeInfo(): string {
    if (!config.value.enabled) return ''
    const start = minutesOf(config.value.start)
    const end = minutesOf(config.value.end)
    const now = minutesNow()
    const isOpen = start <= now && now < end
    const wait = isOpen ? end - now : start - now + (start > now ? 0 : DAY)
    if (Number.isNaN(wait)) return ''
    const values = { hours: Math.floor(wait / 60), minutes: wait % 60 }
    if (isOpen)
      return t(wait < 60 ? 'settings.closingInMinutes' : 'settings.closingInHours', values)
    return t(wait < 60 ? 'settings.openingInMinutes' : 'settings.openingInHours', values)
  }

  function loadFromStoreConfig({
    business_hours_mode,
    business_hours,
  }: Pick<FileConfig, 'business_hours_mode' | 'business_hours'>) {
    storeBusinessHoursMode.value = Number(business_hours_mode ?? 1)
    rawStoreBusinessHours.value = business_hours ?? null
    const enabled = storeBusinessHoursMode.value === 2 && Boolean(business_hours)
    const { start, end } = config.value
    const slot = (isSlot(business_hours ?? null) ? business_hours : firstSlot(business_hours)) as
      | Partial<BusinessHoursSlot>
      | undefined
    config.value = enabled
      ? { enabled, start: slot?.start || start, end: slot?.end || end }
      : { enabled, start, end }
  }

  function loadConfig({ business_hours }: Pick<FileConfig, 'business_hours'>) {
    const slot = firstSlot(business_hours)
    if (!slot) return
    config.value = {
      enabled: config.value.enabled,
      start: slot.start || USUAL.start,
      end: slot.end || USUAL.end,
    }
  }

  return {
    storeBusinessHoursMode,
    rawStoreBusinessHours,
    config,
    renew,
    isStoreOpenNow,
    calculateNextChangeInfo,
    loadFromStoreConfig,
    loadConfig,
  }
})

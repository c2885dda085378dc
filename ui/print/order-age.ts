import { ref } from 'vue'
import { t } from '../i18n'
import type { PrintJob } from '../stores/print-job'

/** Below this a number counts seconds, above it milliseconds. */
const FIRST_IN_MILLISECONDS = 10_000_000_000
const MINUTE = 60_000

const round = ref(0)
/** Has all ages on the screen worked out anew. */
export const renewOrderAges = () => {
  round.value += 1
}

// The service's own forms, whatever language the screen has.
const timeOfDay = new Intl.DateTimeFormat('zh-CN', { hour: '2-digit', minute: '2-digit' })
const dayAndTime = new Intl.DateTimeFormat('zh-CN', {
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
})

/** When the order was placed and how long ago that is; nothing without a readable time. */
function ageOf({ add_time: added }: PrintJob) {
  if (!added) return undefined
  void round.value // whoever shows an age follows its renewal
  const number = Number(added)
  const scale = number < FIRST_IN_MILLISECONDS ? 1000 : 1
  const placed = Number.isNaN(number) ? Date.parse(added) : number * scale
  if (Number.isNaN(placed)) return undefined
  return { placed, minutes: Math.floor((Date.now() - placed) / MINUTE) }
}

/** How long ago the order was placed, in words; empty without a readable time. */
export function formatOrderTime(job: PrintJob): string {
  const age = ageOf(job)
  if (!age) return ''
  const { placed, minutes } = age
  if (minutes < 1) return t('print.timeJustNow')
  if (minutes < 60) return t('print.timeMinutesAgo', { minutes })
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return t('print.timeHoursAgo', { hours })
  const days = Math.floor(hours / 24)
  if (days === 1) return t('print.timeYesterday', { time: timeOfDay.format(placed) })
  return days < 7 ? t('print.timeDaysAgo', { days }) : dayAndTime.format(placed)
}

/** How much a waiting order asks for a person. */
export function getWaitStatus(job: PrintJob) {
  const minutes = ageOf(job)?.minutes ?? 0
  const level = minutes > 10 ? 'urgent' : minutes > 5 ? 'warning' : 'normal'
  return { level, label: formatOrderTime(job) } as const
}

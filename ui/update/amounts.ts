import { t } from '../i18n'

const UNITS = ['B', 'KB', 'MB', 'GB']

/** 1536 bytes are "1.5 KB". */
export function inBytes(amount: number): string {
  if (!amount) return '0 B'
  const unit = Math.min(Math.floor(Math.log(amount) / Math.log(1024)), UNITS.length - 1)
  return `${Number((amount / 1024 ** unit).toFixed(1))} ${UNITS[unit]}`
}

export interface Transfer {
  transferred: number
  total: number
  speed: number
}

/** How long a transfer still takes. */
export function timeLeft({ transferred, total, speed }: Transfer): string {
  if (!speed || !total) return '--'
  const seconds = (total - transferred) / speed
  if (seconds < 60) return t('update.remainingSeconds', { count: Math.round(seconds) })
  return t('update.remainingMinutes', { count: Math.round(seconds / 60) })
}

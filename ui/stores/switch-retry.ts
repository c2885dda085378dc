import type { SwitchConfig } from '../../src/shared/records/app-config'
import { saveSwitchConfig } from '../api/terminal'

/** A change of a switch that the cloud has refused. */
export interface SwitchRetryEntry {
  key: keyof SwitchConfig | 'auto_retry_failed'
  value: boolean | number
  deviceUniqueId: string
}

/** As long as the page lives; one entry a switch. */
const waiting: SwitchRetryEntry[] = []
let isFlushing = false
/** the entry on its way to the cloud */
let sending: { key: string; sent: Promise<void> } | undefined

const placeOf = (key: string) => waiting.findIndex((entry) => entry.key === key)

/** Keeps a refused change until the next login or binding. */
export function queueSwitchRetry(entry: SwitchRetryEntry) {
  const place = placeOf(entry.key)
  if (place < 0) waiting.push(entry)
  else waiting[place] = entry
}

/** Whether the operator has changed the switch without the cloud's knowing it yet. */
export const waitsForCloud = (key: SwitchRetryEntry['key']) => placeOf(key) >= 0

/** The cloud has a newer value of the switch: what waited is worthless. */
export function dropSwitchRetry(key: SwitchRetryEntry['key']) {
  const place = placeOf(key)
  if (place >= 0) waiting.splice(place, 1)
}

/** Lets an older change of the switch arrive first, so that it cannot replace the one to come. */
export async function olderChangeSent(key: SwitchRetryEntry['key']): Promise<void> {
  if (sending?.key === key) await sending.sent
}

/** Sends again what waits, the newest first. */
export async function flushSwitchRetryQueue(): Promise<void> {
  if (isFlushing) return
  isFlushing = true
  try {
    for (const { key } of [...waiting].reverse()) {
      const entry = waiting[placeOf(key)]
      if (!entry) continue
      sending = { key, sent: sendAgain(entry) }
      await sending.sent
    }
  } finally {
    sending = undefined
    isFlushing = false
  }
}

async function sendAgain(entry: SwitchRetryEntry) {
  const { key, value, deviceUniqueId } = entry
  try {
    await saveSwitchConfig({ device_unique_id: deviceUniqueId, [key]: value })
    // A change that was refused meanwhile has taken its place and goes on waiting.
    if (waiting[placeOf(key)] === entry) dropSwitchRetry(key)
    console.log('[Settings] 开关待重试补报成功:', key)
  } catch (error) {
    console.warn('[Settings] 开关待重试补报失败，保留待下次:', key, error)
  }
}

import type { CloudId, TerminalInfo } from '../src/shared/records/cloud'
import type { AppSettings } from './stores/settings'

/** The merchant's company that the wizard found for this terminal. */
export interface OnboardingTenantInfo {
  tenant_id: CloudId
  tenant_name: string
  role?: string
  stores?: { store_id: number; store_name: string }[]
  phone: string
}

/** The store that the wizard chose, and the account that signs this terminal in. */
export interface OnboardingStoreInfo {
  store_id: number | null
  store_name: string
  username: string
}

/** What the page keeps until the program is quit, which empties the browser's storage. */
interface KeptRecords {
  app_settings: AppSettings
  /** the ids as their writer had them: text or numbers */
  terminalInfo: { [Id in keyof TerminalInfo]: CloudId }
  onboarding_tenant_info: OnboardingTenantInfo
  onboarding_store_info: OnboardingStoreInfo
}

type KeptText =
  | 'access_token'
  | 'remembered_username'
  | 'remembered_phone'
  /** "true" or "false": what the main process speaks by; no screen reads it */
  | 'printer_voice_enabled'
  | 'device_unique_id'
  /** "dark" or "light": as the page that frames this one has it */
  | 'theme'
  | 'store_status_last_notify_time'
  /** the address, as "#/settings", that a login leads to */
  | 'redirect_after_login'
  /** where an older version kept the mark of a reinstalled terminal */
  | 'pending_reinstall_bind'

/** What the browser did not store, as on a full disk. It lasts as long as the page. */
const unstored = new Map<string, string>()

const read = (key: string) => unstored.get(key) ?? localStorage.getItem(key)

function write(key: string, text: string) {
  try {
    localStorage.setItem(key, text)
    unstored.delete(key)
  } catch (error) {
    console.error(`[Storage] ${key} is kept for this page only:`, error)
    unstored.set(key, text)
  }
}

/** Empty when nothing is kept. */
export const keptText = (key: KeptText) => read(key) ?? ''

/** A damaged record counts as absent. */
export function keptRecord<Key extends keyof KeptRecords>(
  key: Key,
  onDamage?: (error: unknown) => void,
): Partial<KeptRecords[Key]> | undefined {
  const text = read(key)
  if (text === null) return undefined
  try {
    const value: unknown = JSON.parse(text)
    if (typeof value === 'object' && value !== null) return value
    throw new Error(`${key} is no record`)
  } catch (error) {
    onDamage?.(error)
    return undefined
  }
}

export const keepText = (key: KeptText, text: string) => write(key, text)

export const keepRecord = <Key extends keyof KeptRecords>(key: Key, record: KeptRecords[Key]) =>
  write(key, JSON.stringify(record))

export function forget(...keys: (KeptText | keyof KeptRecords)[]) {
  for (const key of keys) {
    unstored.delete(key)
    localStorage.removeItem(key)
  }
}

export function forgetAll() {
  unstored.clear()
  localStorage.clear()
}

/** Whether the wizard has recorded a company. */
export const hasValidOnboardingTenant = () =>
  Number(keptRecord('onboarding_tenant_info')?.tenant_id) > 0

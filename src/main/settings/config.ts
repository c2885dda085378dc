import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { boundLogDays } from '../../shared/log-retention'
import { readPackagedJson } from '../../shared/packaged-files'
import type { AppConfig, SwitchConfig } from '../../shared/records/app-config'
import { writeStateFileSync } from '../../shared/state-file'
import { isProtected, matchesPassword, protectPassword } from '../closing/close-password'
import { peekAtSettings, readSettings, type StoredSettings } from './config-file'

/** The one source of defaults; members are written in this order. */
export const DEFAULT_APP_CONFIG: Readonly<AppConfig> = Object.freeze({
  minimize_to_tray: true,
  is_dark: false,
  auto_start: true,
  is_voice: true,
  check_update_on_startup: true,
  auto_retry_failed: 2,
  auto_retry_failed_interval: 2,
  close_password: '',
  save_log_days: 30,
  language: 'zh-CN',
  printer_status_source: 'legacy',
})

/** The switches that the terminal exchanges with the cloud. */
export const SWITCH_KEYS = [
  'auto_start',
  'is_dark',
  'minimize_to_tray',
  'check_update_on_startup',
  'is_voice',
] as const satisfies (keyof SwitchConfig)[]

/** The settings of this run. Everybody holds this one record, so it is changed but never replaced. */
export const appConfig: AppConfig = { ...DEFAULT_APP_CONFIG }

let corrupted = false

/** The record as it was when it had to do without its file, which another program held. */
let standIn: AppConfig | undefined
let fileWatch: NodeJS.Timeout | undefined

export function getLocalConfigPath(): string {
  return path.join(app.getPath('userData'), 'local-config.json')
}

/** True while the record does not hold the operator's last choices: nobody may pass it on as such. */
export function isConfigCorrupted(): boolean {
  return corrupted
}

export function loadLocalConfig(): void {
  forgetHeldFile()
  const settings = readSettings(getLocalConfigPath())
  if (settings !== 'held') {
    takeOver(settings)
    return
  }
  console.warn('[Config] Another program holds the settings; they are taken over later')
  const backup = readSettings(`${getLocalConfigPath()}.bak`)
  if (typeof backup === 'object') applyLoadedConfig(backup)
  corrupted = true
  standIn = { ...appConfig }
  fileWatch = setInterval(() => joinHeldFile() && saveLocalConfig(), 1000).unref()
}

function takeOver(settings: Exclude<StoredSettings, 'held'>) {
  const isDamaged = settings === 'damaged'
  const file = isDamaged ? `${getLocalConfigPath()}.bak` : getLocalConfigPath()
  const usable = isDamaged ? readSettings(file) : settings
  corrupted = isDamaged && typeof usable !== 'object'
  if (corrupted) return
  const loaded = typeof usable === 'object' ? usable : {}
  console.log(`[Config] Loaded ${Object.keys(loaded).length} settings from`, file)
  for (let saves = applyLoadedConfig(loaded); saves > 0; saves--) saveLocalConfig()
}

/** Catches up on a file that was held at the start. Tells whether there were changes since; they win. */
function joinHeldFile(): boolean {
  if (!standIn) return false
  const settings = peekAtSettings(getLocalConfigPath())
  if (settings === 'held') return false
  const before: Record<string, unknown> = { ...standIn }
  const since = Object.entries(appConfig).filter(([name, value]) => before[name] !== value)
  forgetHeldFile()
  takeOver(settings)
  Object.assign(appConfig, Object.fromEntries(since))
  return since.length > 0
}

function forgetHeldFile() {
  clearInterval(fileWatch)
  standIn = undefined
}

/** Gives how often the record has to be saved now: the first save makes the file before it the backup. */
function applyLoadedConfig(loaded: Partial<AppConfig>): number {
  Object.assign(appConfig, loaded)
  for (const key of SWITCH_KEYS)
    appConfig[key] = normalizeSwitchValue(appConfig[key], DEFAULT_APP_CONFIG[key])
  appConfig.save_log_days = boundLogDays(appConfig.save_log_days)
  const convertedPassword = convertPlainPassword()
  const alignedSource = applyPackagedPrinterSource()
  return convertedPassword ? 2 : Number(alignedSource)
}

function normalizeSwitchValue(value: unknown, otherwise: boolean): boolean {
  if ([true, 1, '1', 'true'].includes(value as never)) return true
  if ([false, 0, '0', 'false'].includes(value as never)) return false
  return otherwise
}

/** Earlier versions kept the close password as it was typed; digits may stand there as a number. */
function convertPlainPassword(): boolean {
  const stored: unknown = appConfig.close_password
  if (stored === '' || (typeof stored === 'string' && isProtected(stored))) return false
  setClosePassword(['string', 'number'].includes(typeof stored) ? String(stored) : '')
  return true
}

/**
 * Follows the source that the package ships, unless the operator has chosen one. Tells whether the
 * settings changed.
 */
function applyPackagedPrinterSource(): boolean {
  const source = readPackagedSource()
  if (source !== 'go' && source !== 'legacy') return false
  const { printer_status_source: present, printer_status_source_origin: origin } = appConfig
  if (origin === 'user' || (present === source && origin === 'preset')) return false
  if (present !== source) console.log(`[Config] Printer status source: ${present} -> ${source}`)
  appConfig.printer_status_source = source
  appConfig.printer_status_source_origin = 'preset'
  return true
}

function readPackagedSource(): unknown {
  try {
    return readPackagedJson('printer-status-source.json')?.source
  } catch (error) {
    console.warn('[Config] No packaged printer status source:', error)
    return undefined
  }
}

/** Tells whether the settings are on disk now. The file before stays as the backup. */
export function saveLocalConfig(): boolean {
  try {
    joinHeldFile()
    if (standIn) throw new Error('another program holds the file, which nobody has read yet')
    const text = JSON.stringify(appConfig, null, 2)
    writeStateFileSync(getLocalConfigPath(), text, { keepPrevious: true })
    return true
  } catch (error) {
    console.error('[Config] Not saved:', error)
    return false
  }
}

/** Back to the defaults, without a file: the next start is a first start, and knows nothing of this shop. */
export function resetLocalConfig(): boolean {
  try {
    // First what could bring them back.
    for (const copy of ['.tmp', '.bak', '']) fs.rmSync(getLocalConfigPath() + copy, { force: true })
  } catch (error) {
    console.error('[Config] Not reset:', error)
    return false
  }
  forgetHeldFile()
  for (const key of Object.keys(appConfig)) delete appConfig[key as keyof AppConfig]
  Object.assign(appConfig, DEFAULT_APP_CONFIG)
  corrupted = false
  return true
}

/** Keeps the password as a one-way hash; a blank one means none. Does not save. */
export function setClosePassword(password: unknown): void {
  if (typeof password !== 'string') throw new Error('a close password is a text')
  appConfig.close_password = password.trim() ? protectPassword(password) : ''
}

export function hasClosePassword(): boolean {
  return appConfig.close_password !== ''
}

export function verifyClosePassword(password: string): boolean {
  return matchesPassword(password, appConfig.close_password)
}

import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { findJsonFault } from '../modules/json-fault'
import { writeStateFileSync } from '../modules/state-file'
import { readPackagedJson } from '../shared/packaged-files'
import type { AppConfig, PrinterStatusSource, SwitchConfig } from '../shared/records/app-config'
import { isProtected, matchesPassword, protectPassword } from './close-password'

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

export function getLocalConfigPath(): string {
  return path.join(app.getPath('userData'), 'local-config.json')
}

/** True when this run found neither the settings nor their backup readable and uses defaults. */
export function isConfigCorrupted(): boolean {
  return corrupted
}

export function loadLocalConfig(): void {
  const file = getLocalConfigPath()
  if (!fs.existsSync(file)) {
    corrupted = false
    if (applyPackagedPrinterSource()) saveLocalConfig()
    return
  }
  corrupted = !loadFrom(file, console.log) && !loadFrom(`${file}.bak`, console.warn)
}

function loadFrom(file: string, tell: typeof console.log): boolean {
  try {
    applyLoadedConfig(readSettings(file))
    tell('[Config] Loaded', file)
    return true
  } catch (error) {
    console.error('[Config] Not loaded:', (error as Error).message)
    return false
  }
}

/** The failure says where the file is damaged but never quotes it: it may hold a password. */
function readSettings(file: string): Partial<AppConfig> {
  const text = fs.readFileSync(file, 'utf8')
  let settings: unknown
  try {
    settings = JSON.parse(text)
  } catch {
    throw new Error(`${file} is no JSON from character ${findJsonFault(text) + 1} on`)
  }
  if (typeof settings !== 'object' || settings === null || Array.isArray(settings))
    throw new Error(`${file} holds no settings`)
  return settings
}

function applyLoadedConfig(loaded: Partial<AppConfig>) {
  // Copied as an own member, "__proto__" of a crafted file would change the record's prototype.
  const { ['__proto__' as never]: _, ...members } = loaded
  Object.assign(appConfig, members)
  for (const key of SWITCH_KEYS)
    appConfig[key] = normalizeSwitchValue(appConfig[key], DEFAULT_APP_CONFIG[key])
  const convertedPassword = convertPlainPassword()
  const alignedSource = applyPackagedPrinterSource()
  if (convertedPassword || alignedSource) saveLocalConfig()
  // The first save has made the file with the plain password the backup.
  if (convertedPassword) saveLocalConfig()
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
  setClosePassword(String(stored ?? ''))
  return true
}

/**
 * Follows the source that the package ships, unless the operator has chosen one. Tells whether the
 * settings changed.
 */
function applyPackagedPrinterSource(): boolean {
  const preset = readPackagedJson('printer-status-source.json') as
    | { source?: PrinterStatusSource }
    | null
    | undefined
  const source = preset?.source
  if (source !== 'go' && source !== 'legacy') return false
  const { printer_status_source: present, printer_status_source_origin: origin } = appConfig
  if (origin === 'user' || (present === source && origin === 'preset')) return false
  if (present !== source) console.log(`[Config] Printer status source: ${present} -> ${source}`)
  appConfig.printer_status_source = source
  appConfig.printer_status_source_origin = 'preset'
  return true
}

/** Tells whether the settings are on disk now. The file before stays as the backup. */
export function saveLocalConfig(): boolean {
  try {
    const text = JSON.stringify(appConfig, null, 2)
    writeStateFileSync(getLocalConfigPath(), text, { keepPrevious: true })
    return true
  } catch (error) {
    console.error('[Config] Not saved:', error)
    return false
  }
}

/** Back to the defaults, without a file: the next start is a first start. */
export function resetLocalConfig(): boolean {
  try {
    fs.rmSync(getLocalConfigPath(), { force: true })
  } catch (error) {
    console.error('[Config] Not reset:', error)
    return false
  }
  for (const key of Object.keys(appConfig)) delete appConfig[key as keyof AppConfig]
  Object.assign(appConfig, DEFAULT_APP_CONFIG)
  corrupted = false
  return true
}

/** Keeps the password as a one-way hash; a blank one means none. Does not save. */
export function setClosePassword(password: string): void {
  appConfig.close_password = password.trim() ? protectPassword(password) : ''
}

export function hasClosePassword(): boolean {
  return appConfig.close_password !== ''
}

export function verifyClosePassword(password: string): boolean {
  return matchesPassword(password, appConfig.close_password)
}

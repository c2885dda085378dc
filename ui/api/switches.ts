import type { SwitchConfig } from '../../src/shared/records/app-config'
import { bridge } from '../bridge'
import { forget } from '../browser-storage'
import { isOn } from '../is-on'
import { mirrorVoice, useSettingsStore } from '../stores/settings'
import { flushSwitchRetryQueue, waitsForCloud } from '../stores/switch-retry'

const DAY = 86_400_000

const SWITCHES = [
  'auto_start',
  'is_dark',
  'minimize_to_tray',
  'check_update_on_startup',
  'is_voice',
] as const satisfies (keyof SwitchConfig)[]

type SwitchFields = Partial<Record<keyof SwitchConfig | 'reinstall', 0 | 1>>

/** The terminal's switches for the cloud. One whose settings are damaged has nothing to say about them. */
export async function readSwitchFields() {
  const fields: SwitchFields = {}
  let localConfigOk = false
  try {
    const config = await bridge.getLocalConfig()
    if (config?.__config_corrupted) {
      console.warn('[SwitchSync] the local settings are damaged: the cloud keeps its own')
    } else if (config) {
      for (const key of SWITCHES) fields[key] = config[key] ? 1 : 0
      localConfigOk = true
    }
  } catch (error) {
    console.warn('[SwitchSync] the local settings cannot be read:', error)
  }
  if (await hasRecentReinstallBind()) fields.reinstall = 1
  return { fields, localConfigOk }
}

/** Whether the operator has started this terminal over within the last day. */
export async function hasRecentReinstallBind(): Promise<boolean> {
  try {
    forget('pending_reinstall_bind')
    const mark = await bridge.getReinstallBind()
    if (!mark) return false
    const since = Number(mark)
    if (Number.isFinite(since) && since > 0 && Date.now() - since < DAY) return true
    await bridge.clearReinstallBind()
  } catch {}
  return false
}

/** Takes over what the cloud remembers of this terminal, unless the local settings could not be read. */
export async function applyServerSwitches(
  config: Partial<SwitchConfig> | undefined,
  localConfigOk = true,
): Promise<void> {
  if (!config) return
  if (!localConfigOk) {
    console.error(
      '[SwitchSync] the local settings are unread: the switches of the cloud are left out',
    )
    return
  }
  // A switch that the cloud does not name stays as it is, and so does one whose change it has yet to hear of.
  const named = SWITCHES.filter((key) => (config[key] ?? null) !== null && !waitsForCloud(key))
  const switches: Partial<SwitchConfig> = Object.fromEntries(
    named.map((key) => [key, isOn(config[key])]),
  )
  try {
    const { diskSaved } = await bridge.updateAppConfig(switches)
    if (diskSaved === false) {
      console.error('[SwitchSync] the switches of the cloud could not be saved')
      return
    }
    if ('is_voice' in switches) mirrorVoice(switches.is_voice === true)
    await bridge.clearReinstallBind()
  } catch (error) {
    console.error('[SwitchSync] the main process did not take the switches of the cloud:', error)
  }
  try {
    await useSettingsStore().updateSettings(shownSwitches(switches))
  } catch (error) {
    console.error('[SwitchSync] the page did not take the switches of the cloud:', error)
  }
  void flushSwitchRetryQueue().catch(() => {})
}

function shownSwitches(switches: Partial<SwitchConfig>) {
  const { is_dark, auto_start, minimize_to_tray, check_update_on_startup } = switches
  return {
    ...(is_dark !== undefined && { theme: is_dark ? 'dark' : 'light' }),
    ...(auto_start !== undefined && { autoStart: auto_start }),
    ...(minimize_to_tray !== undefined && { minimizeToTray: minimize_to_tray }),
    ...(check_update_on_startup !== undefined && { checkUpdateOnStartup: check_update_on_startup }),
  }
}

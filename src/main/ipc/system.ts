/*
 * Answers the page's requests about first run, reinstall markers, settings, device identity, link
 * state and outside addresses. Much of the work is passed on to other modules; what is decided
 * here is the fallback when a step fails and what a new store id sets off. Facts that must survive
 * a restart are kept as marker files, while the last store id lives only in the closure of
 * `register`. `orElse` replaces a failure by a fixed value and `orFailure` by an answer with the
 * error; handlers with neither let the page's call reject.
 */
import os from 'node:os'
import type { DeviceInfo, SystemRequests } from '../../shared/bridge/requests'
import type { ShellContext } from '../context'
import {
  hasMarker,
  readMarker,
  readOnboardingState,
  removeMarker,
  writeMarker,
} from '../marker-files'
import { openManualWindow } from '../screen/manual-window'
import { openWebAddress } from '../screen/web-address'
import { downloadExternalFile } from '../screen/web-download'
import { isConfigCorrupted, resetLocalConfig } from '../settings/config'
import { getDeviceUniqueId } from '../settings/device-id'
import { getEffectiveVersion } from '../settings/version'
import { getAutostartStatus, setAutostart } from '../upkeep/autostart'
import { clearPrintQueueFiles } from './clear-print-queue-files'
import { orElse, orFailure } from './failures'
import { handleRequests } from './handle'
import { updateAppConfig } from './update-app-config'

/** Answers the requests about the terminal itself: first run, settings, identity and outside addresses. */
export function register(ctx: ShellContext) {
  /** The store that the page last reported in this run. */
  let storeId: string | undefined

  handleRequests<SystemRequests>({
    'get-onboarding-completed': () => hasMarker('.onboarding_completed'),
    'set-onboarding-completed': async (): Promise<true> => {
      // A repeated completion answers true without a new time and without touching autostart, so a
      // user who has switched autostart off since then keeps that choice.
      if (hasMarker('.onboarding_completed')) return true
      // Written before autostart is tried: a failure here rejects the call, whereas a failed
      // autostart below still leaves the first run completed.
      writeMarker('.onboarding_completed', new Date().toISOString())
      if (ctx.appConfig.auto_start) await orElse(null, () => setAutostart(true))
      return true
    },
    'clear-onboarding-completed': () =>
      removeMarker('.onboarding_completed') && removeMarker('.onboarding_state.json'),
    'get-onboarding-state': () => orElse(null, readOnboardingState),
    'set-onboarding-state': (state) =>
      orElse(false, () =>
        state ? writeMarker('.onboarding_state.json', JSON.stringify(state, null, 2)) : false,
      ),

    'get-cold-update-marker': () => hasMarker('.cold_update_marker'),
    'clear-cold-update-marker': () => removeMarker('.cold_update_marker'),
    'get-reinstall-marker': () => hasMarker('.reinstall_marker'),
    'clear-reinstall-marker': () => removeMarker('.reinstall_marker'),
    'set-reinstall-marker': () => writeMarker('.reinstall_marker', new Date().toISOString()),
    'get-reinstall-bind': () => orElse(null, () => readMarker('.reinstall_bind')?.trim() ?? null),
    'set-reinstall-bind': (timestamp) =>
      orElse(false, () => writeMarker('.reinstall_bind', String(timestamp || Date.now()))),
    'clear-reinstall-bind': () => orElse(false, () => removeMarker('.reinstall_bind')),

    'clear-print-queue-files': clearPrintQueueFiles,
    'clear-local-config': resetLocalConfig,
    'get-local-config': () =>
      orElse(null, () => ({ ...ctx.appConfig, __config_corrupted: isConfigCorrupted() })),
    'update-app-config': (changes) => updateAppConfig(ctx, changes),
    'set-autostart': setAutostart,
    'get-autostart-status': getAutostartStatus,

    'open-external-url': openWebAddress,
    'download-external-file': downloadExternalFile,
    'open-manual-window': openManualWindow,

    'get-device-info': async () => ({ success: true, deviceInfo: await describeDevice() }),
    'get-app-version': () => {
      // The update checker holds a version of its own. It is brought into line whenever the page
      // asks, so that both work with the same number.
      const version = getEffectiveVersion()
      const checker = ctx.getUpdateChecker()
      if (checker && checker.getCurrentVersion() !== version) checker.currentVersion = version
      return version
    },
    'set-store-id': (id) =>
      orFailure(() => {
        // Has to be read before the next line overwrites it, since the two branches below compare
        // old and new.
        const before = storeId
        // An empty id keeps the last known store. After '5', '' and again '5' nothing has changed;
        // without this the second '5' would look like a first store.
        storeId = id || before
        // Passes the id on as it came, even when empty, unlike the remembered one.
        ctx.getUpdateChecker()?.setStoreId(id)
        const checker = ctx.getPrinterHealthChecker()
        // A shop just set up had no patrol. What is known from the last run stays.
        if (!before && id) void checker?.startAnew()
        // What is known of the printers belongs to the store before.
        else if (storeId !== before) checker?.onTerminalReconnect()
        // Success also when neither checker exists yet; the store id is remembered all the same.
        return { success: true }
      }),
    'set-terminal-id': (id) =>
      orFailure(() => {
        // Without an update checker the id is dropped, and the answer is still success.
        ctx.getUpdateChecker()?.setTerminalId(id)
        return { success: true }
      }),
    'get-connection-status': () => {
      // Tells a client that doesn't exist yet, where both are false, from one that has lost its
      // link, where only `connected` is false.
      const client = ctx.getTerminalSocketClient()
      return { connected: Boolean(client?.isConnected), initialized: Boolean(client) }
    },
  })
}

/**
 * Reads everything anew on each call and rejects if the device id can't be had, as nothing is
 * caught here.
 */
async function describeDevice(): Promise<DeviceInfo> {
  const { platform, arch } = process
  // Platforms outside the table keep Node's own name: win32 becomes 'Windows', linux stays
  // 'linux'. The result fills both `os_type` and `os_name`.
  const system = { win32: 'Windows', darwin: 'macOS' }[platform as string] ?? platform
  return {
    platform,
    arch,
    version: getEffectiveVersion(),
    device_unique_id: await getDeviceUniqueId(),
    computer_name: os.hostname(),
    os_type: system,
    os_name: system,
  }
}

import { onUnmounted, ref } from 'vue'
import { newestOnly } from '../actions'
import { getFileConfig, isUnknownDevice } from '../api/terminal'
import { askDeviceId, bridge } from '../bridge'
import { pause } from '../pause'

/** The start has waited for the cloud already, and the next one asks again. */
const PATIENCE = 1500

const ASK_AGAIN_AFTER = 30_000

/** The store that this terminal belongs to. */
export interface BindingInfo {
  store_name: string
  company_name: string
}

/** Knows the terminal's store, and tells the main process when it changes. */
export function useDeviceBinding() {
  const deviceBindingInfo = ref<BindingInfo | null>(null)
  const ask = newestOnly()
  let retry: ReturnType<typeof setTimeout> | undefined

  function clearBindingInfo() {
    ask()
    deviceBindingInfo.value = null
  }

  async function fetchBindingInfo() {
    clearTimeout(retry)
    const isNewest = ask()
    const data = await readStore().catch((error) => {
      // What became of an older question says nothing about the newer one.
      if (!isNewest()) return undefined
      // The link may stand while a single question is lost: then no event asks again.
      if (!isUnknownDevice(error)) retry = setTimeout(reloadDeviceBindingInfo, ASK_AGAIN_AFTER)
      throw error
    })
    if (!isNewest()) return
    const { store_name = '', company_name = '', store_id, terminal_id } = data ?? {}
    deviceBindingInfo.value = store_name || company_name ? { store_name, company_name } : null
    if (!store_id || !terminal_id) return console.log('[Layout] this terminal is not registered')
    // It looks after this store's printers, also after the terminal has moved.
    await bridge.setStoreId(String(store_id))
    await bridge.setTerminalId(String(terminal_id))
  }

  async function reloadDeviceBindingInfo() {
    try {
      await fetchBindingInfo()
    } catch (error) {
      console.warn('[Layout] the store of this terminal cannot be read:', error)
    }
  }

  async function onBindingUpdated() {
    try {
      await fetchBindingInfo()
    } catch (error) {
      clearBindingInfo()
      console.warn('[Layout] the new store of this terminal cannot be read:', error)
    }
  }
  let unsubscribe: (() => void) | undefined
  function registerBindingUpdateListener() {
    window.addEventListener('device-binding-updated', onBindingUpdated)
    // A PC is often up before its network.
    unsubscribe = bridge.onConnectionStatusChanged(({ connected }) => {
      if (connected && !deviceBindingInfo.value) void reloadDeviceBindingInfo()
    })
  }
  onUnmounted(() => {
    ask()
    clearTimeout(retry)
    window.removeEventListener('device-binding-updated', onBindingUpdated)
    unsubscribe?.()
  })

  return {
    deviceBindingInfo,
    clearBindingInfo,
    fetchBindingInfo,
    reloadDeviceBindingInfo,
    checkHasReinstallChoice,
    registerBindingUpdateListener,
  }
}

async function readStore() {
  const device = await askDeviceId()
  return device ? (await getFileConfig(device)).data : undefined
}

/** Whether the program was installed anew on a PC that the cloud still counts as a store's terminal. */
async function checkHasReinstallChoice(): Promise<boolean> {
  try {
    if (await bridge.getColdUpdateMarker()) {
      await bridge.clearColdUpdateMarker()
      return false
    }
    if (!(await bridge.getReinstallMarker())) return false
    const data = await Promise.race([readStore(), pause(PATIENCE).then(() => undefined)])
    return Number(data?.tenant_id) > 0 && Number(data?.store_id) > 0
  } catch (error) {
    console.warn('[Layout] whether to ask about a reinstallation cannot be told:', error)
    return false
  }
}

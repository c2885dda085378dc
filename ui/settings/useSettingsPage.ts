/*
 * Fills the state behind the settings page from the main process and the cloud. Mounting runs
 * build, which reads the update mark, finds the device id, lists the printers, loads the
 * configuration and then listens for the store's status; a showing runs show, which loads again.
 * Without a login build stops at once and show leads to the login page.
 */
import { onMounted, onUnmounted, reactive, shallowRef } from 'vue'
import { getSystemPrinterList, type InstalledPrinter } from '../api/printers'
import { bridge } from '../bridge'
import { onPageShown, usePageRouter, whilePageShown } from '../page'
import { useBusinessHoursStore } from '../stores/business-hours'
import { usePrinterStore } from '../stores/printer'
import { useUserStore } from '../stores/user'
import { takeStoreStatus } from './store-status'
import { useTerminalConfig } from './useTerminalConfig'

const MINUTE = 60_000

/** What the four tabs share. The page is built once, and shown again whenever the operator comes back. */
export function useSettingsPage() {
  const user = useUserStore()
  const router = usePageRouter()
  const printers = usePrinterStore()
  const { terminal, findDevice, load, hoursWereTold } = useTerminalConfig()
  const installedPrinters = shallowRef<InstalledPrinter[]>([])
  const update = reactive({ isWaiting: false, version: '' })

  // The main process keeps its listeners for as long as the window lives.
  let isDestroyed = false
  onUnmounted(() => {
    isDestroyed = true
  })

  function takeMark(mark?: { version?: string } | null) {
    // A mark without a version leaves update as it stands, so a waiting update is not taken back
    // here.
    if (!mark?.version || isDestroyed) return
    Object.assign(update, { isWaiting: true, version: mark.version })
  }

  async function build() {
    if (!user.isLoggedIn) return
    printers.setupOfflineStateListener()
    await printers.fetchOfflineState()
    try {
      takeMark(await bridge.getUpdateMark())
    } catch (error) {
      console.error('[Settings] the update mark cannot be read:', error)
    }
    bridge.onUpdateMarkShown(takeMark)
    await findDevice()
    installedPrinters.value = await getSystemPrinterList()
    await load()
    bridge.onEvent('store-status-changed', (status) => {
      if (isDestroyed) return
      takeStoreStatus(status)
      // Marks the moment for load: if it asked at 100 ms and this comes at 150, its answer takes
      // the hours from the store instead of the cloud's. A question from 200 on takes the cloud's.
      hoursWereTold()
    })
  }

  async function show() {
    if (!user.isLoggedIn) return router.replace('/login')
    // An id once found is kept, so this asks again just when an earlier attempt failed.
    if (!terminal.deviceId) await findDevice()
    await load()
  }

  const tell = (error: unknown) => console.error('[Settings]', error)
  onMounted(() => void build().catch(tell))
  onPageShown(() => void show().catch(tell))
  whilePageShown(MINUTE, useBusinessHoursStore().renew)

  return { terminal, installedPrinters, update, reload: () => show().catch(tell) }
}

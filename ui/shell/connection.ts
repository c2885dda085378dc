/*
 * Turns the main process's link status into a banner state. After mounting it both listens for
 * changes and asks for the status, and either way the result goes through show, which hides a
 * success after three seconds and leaves an error standing.
 */
import { onMounted, onUnmounted, reactive } from 'vue'
import { bridge } from '../bridge'

const SHOWN_FOR = 3000
const ASK_AGAIN_AFTER = 3000
const RETRIES = 5

/** How the link to the order server is, as its banner tells it. */
export function useConnection() {
  const banner = reactive({
    visible: true,
    status: 'connecting' as 'connecting' | 'success' | 'error',
  })

  function show(connected: boolean) {
    banner.status = connected ? 'success' : 'error'
    banner.visible = true
    if (connected) {
      setTimeout(() => {
        banner.visible = false
      }, SHOWN_FOR)
    }
  }

  let retries = 0
  let retry: ReturnType<typeof setTimeout> | undefined
  async function ask() {
    const status = await bridge.getConnectionStatus().catch(() => undefined)
    if (isGone) return
    if (status?.initialized) return show(status.connected)
    // The main process has made no link yet.
    if (retries === RETRIES) return show(false)
    retries += 1
    retry = setTimeout(ask, ASK_AGAIN_AFTER)
  }

  let unsubscribe: (() => void) | undefined
  let isGone = false
  onMounted(() => {
    unsubscribe = bridge.onConnectionStatusChanged(({ connected }) => show(connected))
    void ask()
  })
  onUnmounted(() => {
    isGone = true
    unsubscribe?.()
    clearTimeout(retry)
  })
  return banner
}

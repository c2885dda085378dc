import { bridge } from '../bridge'
import { onPageShown } from '../page'
import { usePrintQueueStore } from '../stores/print-queue'

/** Keeps the list of jobs up to date while the board is shown. */
export function useQueueSync() {
  const queue = usePrintQueueStore()
  let isLoading = false
  let isWanted = false

  /** However often it is called during a load, one more load follows. */
  async function fetchQueueGuarded(options = { silent: true }) {
    isWanted = true
    if (isLoading) return
    isLoading = true
    while (isWanted) {
      isWanted = false
      await queue.fetchQueue(options)
    }
    isLoading = false
  }

  let subscriptions: (() => void)[] = []
  const subscribe = () => {
    subscriptions = [
      bridge.onAutoPrintQueueUpdated((told) => {
        // What carries no tasks tells of the pause.
        if ('queue' in told || 'received' in told) queue.updateFromEventData(told)
        else void fetchQueueGuarded()
      }),
      bridge.onNewOrderReceived(() => void fetchQueueGuarded()),
      bridge.onRecordsUpdated(() => void fetchQueueGuarded()),
    ]
  }
  onPageShown(subscribe, () => {
    for (const unsubscribe of subscriptions) unsubscribe()
  })

  return { fetchQueueGuarded }
}

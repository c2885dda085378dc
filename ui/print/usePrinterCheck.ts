import { ref } from 'vue'
import { isOn } from '../is-on'
import { type StorePrinter, usePrinterStore } from '../stores/printer'

/** Orders go on printing while the cloud is away: the board does not wait longer for its answer. */
const PATIENCE = 2500

/** Whether this store has a printer that takes orders. */
export function usePrinterCheck() {
  const printers = usePrinterStore()
  const areUsable = (found: StorePrinter[]) => found.some(({ is_active }) => isOn(is_active))
  /** Undecided until the first answer. A later visit does not wait to see the board again. */
  const hasAvailablePrinter = ref<boolean | undefined>(areUsable(printers.printers) || undefined)

  /** No answer does not mean that there are no printers; one that comes late still counts. */
  async function checkPrinterAvailability(): Promise<boolean> {
    const answer = printers.fetchPrinters().then(
      (found) => {
        hasAvailablePrinter.value = areUsable(found)
      },
      (error) => console.warn('[PrintBoard] the printers are not known:', error),
    )
    const patience = new Promise((resolve) => setTimeout(resolve, PATIENCE))
    await Promise.race([answer, patience])
    hasAvailablePrinter.value ??= true
    return hasAvailablePrinter.value
  }

  return { hasAvailablePrinter, checkPrinterAvailability }
}

import { ref } from 'vue'
import { isOn } from '../is-on'
import { usePrinterStore } from '../stores/printer'

/** Orders go on printing while the cloud is away: the board does not wait longer for its answer. */
const PATIENCE = 2500

/** Whether this store has a printer that takes orders. */
export function usePrinterCheck() {
  const printers = usePrinterStore()
  /** undecided until the first answer */
  const hasAvailablePrinter = ref<boolean>()

  /** No answer does not mean that there are no printers; one that comes late still counts. */
  async function checkPrinterAvailability(): Promise<boolean> {
    const answer = printers.fetchPrinters().then(
      (found) => {
        hasAvailablePrinter.value = found.some(({ is_active }) => isOn(is_active))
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

import { type Ref, ref, watch } from 'vue'
import type { ApiEnvelope, CloudId } from '../../src/shared/records/cloud'
import type { TerminalIds } from '../api/printers'
import { onPageShown } from '../page'
import { inOrder } from './in-order'

/** Some answers name a printer's id `printer_id`. */
export const idOf = (printer: { id?: CloudId; printer_id?: CloudId }) =>
  printer.id || printer.printer_id

/** The printers of this store as the cloud keeps them, read anew whenever the operator comes to the page. */
export function usePrinterList<Printer extends { id?: CloudId }>(
  businessIds: () => TerminalIds,
  request: (ids: TerminalIds) => Promise<ApiEnvelope<Printer[]>>,
) {
  const printers = ref([]) as Ref<Printer[]>
  /** Until the cloud has answered once, an empty list does not mean that there are no printers. */
  const isRead = ref(false)
  const hasFailed = ref(false)
  const ask = inOrder()
  let underWay = 0

  const place = () => Object.values(businessIds()).join()

  /** Whether the list is now as the cloud has it. */
  async function load(): Promise<boolean> {
    const ids = { ...businessIds() }
    if (!ids.terminal_id || !ids.store_id || !ids.tenant_id) {
      console.warn('[Settings] no printers yet: the ids of this terminal are missing')
      return false
    }
    const asked = place()
    const isNews = ask()
    underWay += 1
    try {
      const { data } = await request(ids)
      if (place() !== asked) return false
      if (isNews() && Array.isArray(data)) printers.value = data
      isRead.value = true
      hasFailed.value = false
      return true
    } catch (error) {
      console.error('[Settings] the printers of this store cannot be read:', error)
      hasFailed.value = true
      return false
    } finally {
      underWay -= 1
    }
  }

  /** What the operator has just changed is newer than any answer under way. */
  function hasChanged() {
    ask()()
    if (underWay) void load()
  }

  const find = (id?: CloudId) => printers.value.find((printer) => idOf(printer) === id)

  watch(place, () => {
    // The printers of a former store are not this operator's to switch or delete.
    printers.value = []
    isRead.value = false
    return load()
  })
  // The window comes back from the tray after days, and others change the printers meanwhile.
  onPageShown(
    () => {
      addEventListener('focus', load)
      return load()
    },
    () => removeEventListener('focus', load),
  )

  return { printers, isRead, hasFailed, load, hasChanged, find }
}

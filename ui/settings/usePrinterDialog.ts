import { shallowRef, watch } from 'vue'
import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { CloudId } from '../../src/shared/records/cloud'
import { useAction } from '../actions'
import { getSystemPrinterList, type InstalledPrinter, type TerminalIds } from '../api/printers'
import { RequestError } from '../api/request-error'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { idOf } from './usePrinterList'

export interface PrinterDialogInputs<Printer> {
  visible: boolean
  /** the record to edit; none adds one */
  printer?: Printer
  /** what the shop has already */
  printers: Printer[]
  systemPrinters: InstalledPrinter[]
  businessIds: TerminalIds
  /** reads `printers` anew; false when the cloud does not answer */
  onReload: () => Promise<boolean>
}

export type PrinterDialogEvents = {
  'update:visible': [visible: boolean]
  saved: []
}

interface Work {
  fill(): void
  loadOptions(): Promise<void>
  /** what is still missing or wrong */
  fault(): MessageKey | undefined
  update(id: CloudId): Promise<unknown>
  create(): Promise<unknown>
  failure: MessageKey
}

/** Binds an installed printer to a record of the cloud, or changes that record. */
export function usePrinterDialog<Printer extends { id?: CloudId; printer_id?: CloudId }>(
  props: PrinterDialogInputs<Printer>,
  emit: {
    (event: 'update:visible', visible: boolean): void
    (event: 'saved'): void
  },
  work: Work,
) {
  const installed = shallowRef(props.systemPrinters)

  async function open() {
    installed.value = props.systemPrinters
    work.fill()
    void work.loadOptions()
    // The page lives for months, and printers are plugged in meanwhile.
    const found = await getSystemPrinterList()
    if (found.length) installed.value = found
  }
  watch(
    () => props.visible,
    (isVisible) => isVisible && void open(),
    { immediate: true },
  )

  const save = useAction(async () => {
    const id = props.printer && idOf(props.printer)
    const isNew = id === undefined
    let fault = work.fault()
    if (isNew && !fault) {
      // One whose answer was lost was made all the same: only the cloud's list keeps a second one away.
      if (!(await props.onReload())) return toast.error(t(work.failure))
      fault = work.fault()
    }
    if (fault) return toast.warning(t(fault))
    try {
      await (isNew ? work.create() : work.update(id))
    } catch (error) {
      console.error('[Settings] the printer cannot be saved:', error)
      toast.error(toldIn(error) || reasonOf(error, t(work.failure)))
      if (isNew) await props.onReload()
      return
    }
    emit('saved')
    emit('update:visible', false)
  })

  return { installed, save }
}

/** A refusal has its reason inside its data, or beside it. */
function toldIn(error: unknown) {
  const body = error instanceof RequestError ? error.data : undefined
  const inside = body?.data as { message?: unknown } | null | undefined
  return String(inside?.message || body?.message || '')
}

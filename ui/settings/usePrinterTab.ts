import { computed, reactive } from 'vue'
import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { ApiEnvelope, CloudId } from '../../src/shared/records/cloud'
import type { InstalledPrinter, TerminalIds } from '../api/printers'
import { confirmed, toast } from '../feedback'
import { t } from '../i18n'
import { idOf, usePrinterList } from './usePrinterList'

/** What the page hands to both printer tabs. */
export interface PrinterTabInputs {
  businessIds: TerminalIds
  systemPrinters: InstalledPrinter[]
  /** the page could not learn the business ids */
  isCloudAway?: boolean
  /** has the page try again */
  onReload?: () => Promise<unknown>
}

interface AnyPrinter {
  id?: CloudId
  printer_id?: CloudId
  is_active?: boolean | number
}

/** What tells one kind of printers from the other. */
export interface PrinterKind<Printer> {
  list(ids: TerminalIds): Promise<ApiEnvelope<Printer[]>>
  activate(change: { id: CloudId; is_active: boolean }): Promise<unknown>
  remove(id: CloudId): Promise<unknown>
  /** after a switch that the cloud has accepted */
  activated?(printer: Printer, isActive: boolean): void
  deletionFailure(error: unknown): string
  texts: Record<
    | 'heading'
    | 'list'
    | 'usage'
    | 'none'
    | 'noneTip'
    | 'add'
    | 'name'
    | 'activationFailed'
    | 'confirmDeletion'
    | 'deleted',
    MessageKey
  >
}

/** The list of one kind of printers, and what its rows do. */
export function usePrinterTab<Printer extends AnyPrinter>(
  props: PrinterTabInputs,
  kind: PrinterKind<Printer>,
) {
  const list = usePrinterList(() => props.businessIds, kind.list)
  const editing = reactive({ isOpen: false, printer: undefined as Printer | undefined })

  const content = computed(() => {
    if (list.printers.value.length) return 'rows'
    if (list.isRead.value) return 'none'
    return list.hasFailed.value || props.isCloudAway ? 'failed' : 'unread'
  })
  async function retry() {
    await props.onReload?.()
    if (!list.isRead.value) await list.load()
  }

  function openDialog(printer?: Printer) {
    Object.assign(editing, { isOpen: true, printer })
  }

  /** The switch moves first, and goes back when the change is declined or refused. */
  async function toggle(printer: Printer, isActive: boolean) {
    const id = idOf(printer)
    const show = (is_active: boolean) => Object.assign(list.find(id) ?? printer, { is_active })
    if (id === undefined) return toast.error(t('settings.printerIdMissing'))
    show(isActive)
    if (!isActive && !(await isDisablingConfirmed())) return show(true)
    try {
      await kind.activate({ id, is_active: isActive })
    } catch (error) {
      console.error('[Settings] the printer cannot be switched:', error)
      show(!isActive)
      toast.error(t(kind.texts.activationFailed))
      void list.load()
      return
    }
    show(isActive)
    list.hasChanged()
    const state = t(isActive ? 'settings.enabled' : 'settings.disabled')
    toast.success(t('settings.featureStateChanged', { feature: t(kind.texts.name), state }))
    kind.activated?.(printer, isActive)
  }

  async function remove(printer: Printer) {
    const isSure = await confirmed({
      title: t('settings.tip'),
      text: t(kind.texts.confirmDeletion),
      yes: t('elements.delete'),
      type: 'warning',
      isDangerous: true,
    })
    if (!isSure) return
    const id = idOf(printer)
    if (id === undefined) return toast.error(t('settings.printerIdMissing'))
    try {
      await kind.remove(id)
    } catch (error) {
      console.error('[Settings] the printer cannot be deleted:', error)
      toast.error(kind.deletionFailure(error))
      void list.load()
      return
    }
    const gone = list.find(id)
    list.printers.value = list.printers.value.filter((other) => other !== gone)
    list.hasChanged()
    toast.success(t(kind.texts.deleted))
  }

  return { ...list, content, retry, editing, openDialog, toggle, remove }
}

const isDisablingConfirmed = () =>
  confirmed({
    title: t('settings.confirmDisableTitle'),
    text: t('settings.disableConfirm'),
    yes: t('settings.yes'),
    no: t('settings.no'),
    type: 'warning',
  })

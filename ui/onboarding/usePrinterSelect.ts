import { computed, onMounted, reactive, toRefs } from 'vue'
import type { MobilePrinter, PhotoPrinter } from '../../src/shared/records/cloud'
import {
  getMobilePrinterList,
  getPhotoPrinterList,
  getSystemPrinterList,
  type InstalledPrinter,
  type TerminalIds,
} from '../api/printers'
import { keptRecord } from '../browser-storage'
import { toast } from '../feedback'
import { t } from '../i18n'
import { isOn } from '../is-on'
import { whilePageShown } from '../page'

/** A printer that is plugged in shows up without a press. */
const READ_EVERY = 3000

/** The printers of the store and of this PC, and the one that is to be added. */
export function usePrinterSelect(onNext: () => void) {
  const state = reactive({
    stage: 'select' as 'select' | 'config',
    boundPrinters: [] as MobilePrinter[],
    boundPhotoPrinters: [] as PhotoPrinter[],
    systemPrinters: [] as InstalledPrinter[],
    /** nothing has been read yet */
    loadingPrinters: true,
    selectedPrinter: '',
    newPrinterNames: new Set<string>(),
    printerFormAlias: '',
  })
  const totalBoundCount = computed(
    () => state.boundPrinters.length + state.boundPhotoPrinters.length,
  )
  const isPrinterBound = (name: string) =>
    [...state.boundPrinters, ...state.boundPhotoPrinters].some((printer) => printer.name === name)

  /** Fails when the cloud does not tell them. */
  async function readBoundPrinters() {
    const { terminal_id, store_id, tenant_id } = keptRecord('terminalInfo') ?? {}
    if (!terminal_id) return
    const ids = { terminal_id, store_id, tenant_id } as TerminalIds
    const lists = await Promise.all([getMobilePrinterList(ids), getPhotoPrinterList(ids)])
    state.boundPrinters = activeOf(lists[0].data)
    state.boundPhotoPrinters = activeOf(lists[1].data)
  }

  let reading: Promise<void> | undefined
  /** Whoever asks during a read joins it. */
  function loadSystemPrinters(): Promise<void> {
    reading ??= readSystemPrinters().finally(() => {
      reading = undefined
      state.loadingPrinters = false
    })
    return reading
  }

  async function readSystemPrinters() {
    const printers = await getSystemPrinterList()
    if (state.stage !== 'select') return
    const known = state.systemPrinters.map(getPrinterName)
    state.systemPrinters = printers
    if (known.length && printers.length > known.length) {
      // Windows promises no order: new is what was not there before.
      welcome(printers.map(getPrinterName).filter((name) => !known.includes(name)))
    }
  }

  function welcome(names: string[]) {
    state.newPrinterNames = new Set(names)
    toast.success(t('onboarding.newPrintersDetected', { count: state.newPrinterNames.size }))
    // One that the store knows came back: it needs no second record.
    const found = names.find((name) => !isPrinterBound(name))
    if (found) choose(found)
  }

  const choose = (name: string) => {
    state.selectedPrinter = state.printerFormAlias = name
  }

  function selectPrinter(printer: InstalledPrinter) {
    const name = getPrinterName(printer)
    if (isPrinterBound(name)) toast.warning(t('message.printerAlreadyAdded'))
    else choose(name === state.selectedPrinter ? '' : name)
  }

  function handleNext() {
    if (state.boundPrinters.length && !state.selectedPrinter) onNext()
    else state.stage = 'config'
  }

  onMounted(() =>
    readBoundPrinters().catch((error) =>
      console.error('[PrinterStep] the printers of the store cannot be read:', error),
    ),
  )
  whilePageShown(READ_EVERY, () => {
    if (state.stage === 'select') void loadSystemPrinters()
  })

  return {
    ...toRefs(state),
    totalBoundCount,
    getPrinterName,
    isPrinterBound,
    getPhotoMethodLabel,
    readBoundPrinters,
    loadSystemPrinters,
    selectPrinter,
    handleNext,
  }
}

const activeOf = <Printer extends { is_active?: boolean | number }>(list: Printer[] = []) =>
  list.filter(({ is_active }) => isOn(is_active ?? true))

const getPrinterName = ({ name }: InstalledPrinter) => name

/** The codes of a photo printer's methods, in words. */
function getPhotoMethodLabel(methods: PhotoPrinter['method'] = '') {
  const labels: Record<string, string> = {
    cy: t('onboarding.photoMethodCy'),
    hdcy: t('settings.printMethodHdcy'),
    hzcy: t('settings.printMethodHzcy'),
  }
  const codes = String(methods).split(',')
  return codes.map((code) => labels[code] ?? code).join('+')
}

import { reactive, ref, watch } from 'vue'
import {
  createGuestPrinter,
  createPrinter,
  getGuestPrinterConfig,
  type TerminalIds,
} from '../api/printers'
import { isLoginRefused, mayHaveWorked, RequestError } from '../api/request-error'
import { contentOf } from '../api/sign-in'
import { keptRecord } from '../browser-storage'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { usePrinterStore } from '../stores/printer'
import type { usePrinterSelect } from './usePrinterSelect'

export interface Paper {
  paper_code: string
  paper_name: string
}
export interface PrinterForm {
  alias: string
  /** grey or colour */
  type: 'hb' | 'cs'
  /** one side or both */
  print_mode: 'dm' | 'sm'
  papers: string[]
}

const paper = (size: string): Paper => ({ paper_code: size, paper_name: size })
const USUAL_PAPERS = ['A3', 'A4', 'B4', 'B5'].map(paper)

interface Options {
  printerSelect: ReturnType<typeof usePrinterSelect>
  fromLogin: () => boolean
  onSaved: () => void
}

/** What the cloud is to know about the new printer. */
export function usePrinterConfig({ printerSelect, fromLogin, onSaved }: Options) {
  const { selectedPrinter, printerFormAlias } = printerSelect
  const printers = usePrinterStore()
  const printerForm = reactive<PrinterForm>({ alias: '', type: 'hb', print_mode: 'dm', papers: [] })
  const availablePapers = ref(USUAL_PAPERS)
  watch(printerFormAlias, (alias) => {
    printerForm.alias = alias
  })

  async function loadPrinterConfig() {
    const ids = {
      tenant_id: Number(keptRecord('onboarding_tenant_info')?.tenant_id) || 0,
      store_id: Number(keptRecord('onboarding_store_info')?.store_id) || 0,
    }
    try {
      const { papers } = contentOf(await getGuestPrinterConfig(ids))
      if (!Array.isArray(papers) || !papers.length) return
      availablePapers.value = papers.map((one) => (typeof one === 'string' ? paper(one) : one))
    } catch (error) {
      console.error('[PrinterStep] the papers cannot be read:', error)
    }
  }

  /** A record was sent, and nobody knows what became of it: it may be there. */
  let isUnsure = false
  /** Fails when nobody can tell: better no record yet than a second one. */
  async function isRecorded(name: string) {
    if (!isUnsure) return false
    await printerSelect.readBoundPrinters()
    return printerSelect.isPrinterBound(name)
  }

  /** Before anybody has logged in, and once that login has ended, the cloud takes the record from a guest. */
  let isGuest = fromLogin()

  async function handleSave() {
    const name = selectedPrinter.value
    const { alias, type, print_mode, papers } = printerForm
    if (!name) return toast.warning(t('onboarding.printerRequired'))
    if (!papers.length) return toast.warning(t('onboarding.paperRequired'))
    const { terminal_id, store_id, tenant_id } = keptRecord('terminalInfo') ?? {}
    const printer = {
      name,
      alias: alias || name,
      type,
      print_mode,
      paper_code: papers.join(','),
      is_active: true,
      ...({ terminal_id, store_id, tenant_id } as TerminalIds),
    }
    try {
      if (!(await isRecorded(name))) await (isGuest ? createGuestPrinter : createPrinter)(printer)
    } catch (error) {
      isUnsure ||= mayHaveWorked(error)
      isGuest ||= error instanceof RequestError && isLoginRefused(error)
      toast.error(reasonOf(error, t('onboarding.printerAddFailed')))
      return
    }
    // The record is there, whether or not its list can be read: a second try would make a second one.
    await printers.fetchPrinters().catch(() => {})
    toast.success(t('onboarding.printerAddedSuccess'))
    onSaved()
  }

  void loadPrinterConfig()

  return { printerForm, availablePapers, loadPrinterConfig, handleSave }
}

import { reactive, ref } from 'vue'
import type { MobilePrinter } from '../../src/shared/records/cloud'
import { getPrinterConfig, type PrinterOptions } from '../api/printers'
import { t } from '../i18n'
import { isOn } from '../is-on'
import { partsOf } from './printer-fields'

/** Offered until the cloud says what it knows. */
const USUAL_PAPERS = ['A3', 'A4', 'B4', 'B5']

const filledFrom = (printer?: MobilePrinter) => ({
  name: printer?.name ?? '',
  alias: printer?.alias || printer?.name || '',
  type: printer?.type || 'hb',
  print_mode: printer?.print_mode || 'dm',
  is_priority: isOn(printer?.is_priority),
  is_dedicated: isOn(printer?.is_dedicated),
  allow_bw_print: isOn(printer?.allow_bw_print),
  sort_page_color: isOn(printer?.sort_page_color),
  is_active: isOn(printer?.is_active ?? true),
  papers: partsOf(printer?.paper_code),
})

/** What can be said about a document printer, and what has been said. */
export function useMobilePrinterForm() {
  const form = reactive(filledFrom())
  const papers = ref<string[]>([])
  const colours = ref<Record<string, string>>()
  const sides = ref<Record<string, string>>()

  const fill = (printer?: MobilePrinter) => Object.assign(form, filledFrom(printer))

  async function loadOptions() {
    const options = await getPrinterConfig().catch((error) => {
      console.error('[Settings] the options of printers cannot be read:', error)
      return undefined
    })
    const { printer_types, print_modes, papers: known } = options?.data ?? {}
    if (isMap(printer_types)) colours.value = printer_types
    if (isMap(print_modes)) sides.value = print_modes
    papers.value = Array.isArray(known) && known.length ? known.map(paperName) : USUAL_PAPERS
  }

  /** The two codes that every cloud knows serve until it has named its own. */
  const colourOptions = () =>
    colours.value ?? { hb: t('settings.attributeBW'), cs: t('settings.attributeColor') }
  const sidesOptions = () =>
    sides.value ?? { dm: t('settings.attributeSingle'), sm: t('settings.attributeDouble') }
  /** A paper that only the record knows can be taken from it, too. */
  const paperOptions = (printer?: MobilePrinter) => [
    ...new Set([...papers.value, ...partsOf(printer?.paper_code)]),
  ]

  return { form, fill, loadOptions, colourOptions, sidesOptions, paperOptions }
}

const isMap = (value: unknown): value is Record<string, string> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const paperName = (paper: NonNullable<PrinterOptions['papers']>[number]) =>
  typeof paper === 'string' ? paper : paper.paper_name || paper.paper_code

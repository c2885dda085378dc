import type { SystemPrinterEntry } from '../../src/shared/bridge/requests'
import type { CloudId, MobilePrinter, PhotoPrinter } from '../../src/shared/records/cloud'
import { bridge } from '../bridge'
import { keptText } from '../browser-storage'
import { apiCreate, apiPost } from './client'
import { contentOf } from './sign-in'

/** The terminal and the store that a printer record belongs to. */
export interface TerminalIds {
  terminal_id: CloudId
  store_id: CloudId
  tenant_id: CloudId
}

/** What a document printer's record can say; codes with their labels. */
export interface PrinterOptions {
  printer_types?: Record<string, string>
  print_modes?: Record<string, string>
  papers?: (string | { paper_code: string; paper_name: string })[]
}

export interface PhotoPrinterOptions {
  methods?: { value: string; label: string }[]
  photo_sizes?: CloudId[] | { value: CloudId; label: string }[] | Record<string, string>
}

/** A printer that is installed on this PC. */
export type InstalledPrinter = SystemPrinterEntry

interface Activation {
  id: CloudId
  is_active: boolean
}

export const getMobilePrinterList = (ids: TerminalIds) =>
  printersOf<MobilePrinter>('/print/printer/init-mobile-printer-list', ids)

export const createPrinter = (printer: MobilePrinter & TerminalIds) =>
  apiCreate<{ data?: { id?: CloudId } }>('/print/printer/create', printer)

/** For the wizard, before anybody has logged in. */
export const createGuestPrinter = (printer: MobilePrinter & TerminalIds) =>
  apiCreate('/print/printer/create-guest', printer)

export const updatePrinter = (printer: MobilePrinter & TerminalIds) =>
  apiPost('/print/printer/update', printer)

export const setPrinterActive = (change: Activation) =>
  apiPost('/print/printer/set-active', byThisTerminal(change))

export const deletePrinter = (id: CloudId) => apiPost('/print/printer/delete', { id })

export const getPhotoPrinterList = (ids: TerminalIds) =>
  printersOf<PhotoPrinter>('/print/photo-print/init-photo-printer-list', ids)

export const createPhotoPrinter = (printer: PhotoPrinter & TerminalIds) =>
  apiCreate('/print/photo-print/create-photo-printer', printer)

export const updatePhotoPrinter = (printer: PhotoPrinter & TerminalIds) =>
  apiPost('/print/photo-print/update-photo-printer', printer)

export const deletePhotoPrinter = (id: CloudId) =>
  apiPost('/print/photo-print/delete-photo-printer', { id })

export const updatePhotoPrinterStatus = (change: Activation) =>
  apiPost('/print/photo-print/update-photo-printer-status', byThisTerminal(change))

export const getPrinterConfig = () => apiPost<PrinterOptions>('/print/printer/init-config')

export const getGuestPrinterConfig = (ids: Pick<TerminalIds, 'tenant_id' | 'store_id'>) =>
  apiPost<PrinterOptions>('/print/printer/init-guest-config', ids)

export const getPhotoPrinterConfig = () =>
  apiPost<PhotoPrinterOptions>('/print/photo-print/init-photo-config')

/** Empty when the main process cannot tell. */
export async function getSystemPrinterList(): Promise<InstalledPrinter[]> {
  try {
    const printers = await bridge.getRealPrinterList()
    return Array.isArray(printers) ? printers : []
  } catch (error) {
    console.warn('[Printer] the installed printers cannot be read:', error)
    return []
  }
}

const byThisTerminal = ({ id, is_active }: Activation) => ({
  id,
  is_active,
  device_unique_id: keptText('device_unique_id'),
})

/** Without a list in the answer there is none in `data`. A name of digits comes as a number. */
async function printersOf<Printer extends MobilePrinter | PhotoPrinter>(
  path: string,
  ids: TerminalIds,
) {
  const reply = await apiPost<Printer[]>(path, ids)
  const list: unknown = contentOf(reply)
  const data = Array.isArray(list) ? (list as Printer[]).map(withTexts) : undefined
  return { ...reply, data }
}

const withTexts = <Printer extends MobilePrinter | PhotoPrinter>(printer: Printer): Printer => ({
  ...printer,
  name: String(printer.name ?? ''),
  ...(printer.alias !== undefined && { alias: String(printer.alias) }),
})

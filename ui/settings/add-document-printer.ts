/*
 * Creates a printer in the cloud and, when it is the first one and the operator agreed, resumes
 * the automatic print queue.
 */
import type { MobilePrinter } from '../../src/shared/records/cloud'
import { createPrinter, type TerminalIds } from '../api/printers'
import { RequestError } from '../api/request-error'
import { bridge } from '../bridge'
import { confirmed, toast } from '../feedback'
import { t } from '../i18n'
import { usePrintQueueStore } from '../stores/print-queue'

/** With the shop's first printer the operator may have printed what waited for one. */
export async function addDocumentPrinter(printer: MobilePrinter & TerminalIds, isFirst: boolean) {
  // Asked before the creation but acted on after it, so a creation that fails or names no id
  // starts no queue.
  const isQueueWanted = isFirst && (await askForQueue())
  const { data } = await createPrinter(printer)
  if (!data?.data?.id) throw new RequestError(t('settings.createMobilePrinterFailed'))
  toast.success(t('settings.mobilePrinterAdded'))
  // Not awaited: the caller is done once the printer exists, and a queue that does not start ends
  // in a warning, not in a rejection.
  if (isQueueWanted) void startPrintQueue()
}

const askForQueue = () =>
  confirmed({
    title: t('settings.enableAutoQueueTitle'),
    text: t('settings.askEnableAutoQueue'),
    yes: t('settings.yes'),
    no: t('settings.no'),
    type: 'info',
  })

async function startPrintQueue() {
  const reply = await bridge.resumeAutoPrintQueue().catch((error) => {
    console.error('[Settings] the print queue cannot be started:', error)
    return undefined
  })
  if (!reply?.success) return toast.warning(t('settings.autoQueueStartFailed'))
  // No event tells the page that the queue runs again.
  usePrintQueueStore().setPauseState(false)
}

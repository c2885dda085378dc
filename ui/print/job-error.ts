import { t } from '../i18n'
import { inOwnWords } from '../reasons'
import type { PrintJob } from '../stores/print-job'

/** What the cloud refuses an order for. The texts belong to the main process, which shows them, too. */
const errorCodes = [
  'software_offline',
  'terminal_not_found',
  'store_no_available_printer',
  'store_no_printer',
  'printer_disabled',
  'printer_no_match',
  'photo_printer_no_match',
  'print_setting_empty',
  'work_type_invalid',
  'order_item_empty',
] as const

type JobErrorCode = (typeof errorCodes)[number]

const isKnown = (code: unknown): code is JobErrorCode => errorCodes.includes(code as JobErrorCode)

/** Why a job failed, as its first item tells it; empty for any other job. */
export function getJobError(job: PrintJob): string {
  const [item] = job.items
  if (job.status !== 'failed' || !item) return ''
  const known = isKnown(item.error_code) && t(`main.printError.${item.error_code}`)
  return known || inOwnWords(relabelled(item.error_message || '', job), job.target_printer)
}

/** A message names its printer as it is installed, 【HP】：…; the operator knows it by its alias. */
function relabelled(message: string, { printerName, target_printer: target = '' }: PrintJob) {
  if (!printerName) return message
  const installed = target.replace(/^\\\\[^\\]+\\/, '') // a shared printer carries its PC's name
  const label = installed && installed !== printerName ? `${printerName}-${installed}` : printerName
  return message.replace(/^【[^】]+】[：:][^\S\n]*(?=.)/, () => `【${label}】：`)
}

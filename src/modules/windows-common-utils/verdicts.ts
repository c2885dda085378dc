import type { PrePrintVerdict, PrinterRecord } from './types'

const WATCH_ERROR_DESCRIPTIONS: Record<string, string> = {
  printer_error: '打印机出错，请检查打印机状态',
  no_paper: '缺纸，请放入纸张',
  paper_jam: '卡纸了，请取出卡住的纸张',
  door_open: '打印机前盖或侧盖打开了',
  output_bin_full: '出纸槽已满，请取出已打印的纸张',
  no_toner: '墨粉已用完，请更换墨粉盒',
  toner_low: '墨粉不足',
  service_requested: '打印机需要维护，联系技术支持',
  paper_problem: '纸张出现问题，请检查纸张',
  out_of_memory: '打印机内存不足，请重启打印机',
  manual_feed: '打印机需要手动进纸',
}

/** The faults among the values of `DetectedErrorState`. */
const DETECTED_ERRORS: Record<number, string> = {
  3: '纸张快用完了',
  4: '缺纸，请放入纸张',
  5: '墨粉不足',
  6: '墨粉已用完，请更换墨粉盒',
  7: '打印机前盖或侧盖打开了',
  8: '卡纸了，请取出卡住的纸张',
  9: '打印机连接断开',
  10: '打印机需要维护，联系技术支持',
  11: '出纸槽已满，请取出已打印的纸张',
}

export const NOT_CONNECTED =
  '该打印机已从本机移除或未连接（与系统设置显示一致），请检查打印机与电脑的连接'

export const SWITCHED_OFF = '打印机已脱机'

/** By what the watch helper calls it. */
export const OFFLINE: Record<string, string> = {
  offline: SWITCHED_OFF,
  host_unreachable: '共享打印机的主机未开机或已断网，打印机无法连接',
}

export const CANNOT_ASK = '无法查询打印机状态，可能被安全软件拦截，请尝试重启打印后台服务'
/** It was deleted or renamed, or the cloud misnames it. */
export const NOT_INSTALLED = '系统中未找到该打印机'

export const watchErrorText = (detail: string) =>
  Object.hasOwn(WATCH_ERROR_DESCRIPTIONS, detail) ? WATCH_ERROR_DESCRIPTIONS[detail] : undefined

/** Nothing when the state is no fault: working printers report 0 as well as 2. */
export const detectedErrorText = (state: number) => DETECTED_ERRORS[state]

/** Windows hears from the printer: it prints, or tells what is wrong with it. */
export const isAtWork = ({ PrinterStatus, DetectedErrorState }: PrinterRecord) =>
  Number(PrinterStatus) === 4 || detectedErrorText(Number(DetectedErrorState)) !== undefined

type Details = PrePrintVerdict['details']

export const ready = (details: Details): PrePrintVerdict => ({
  success: true,
  hasError: false,
  canContinue: true,
  errorMessage: null,
  details,
})

export const blocked = (
  errorType: NonNullable<PrePrintVerdict['errorType']>,
  errorMessage: string,
  details: Details,
): PrePrintVerdict => ({
  success: true,
  hasError: true,
  canContinue: false,
  errorType,
  errorMessage,
  details,
})

/** Nothing could be read, which never holds a job back. */
export const undecided = (errorMessage: string): PrePrintVerdict => ({
  success: false,
  hasError: false,
  canContinue: true,
  errorMessage,
})

import { delay } from '../../../shared/time-limit'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError, logWarn, stringifyArg } from '../../base/log-helpers'
import { isScriptError } from '../queue-fault'
import { takenBack } from '../taken-back'
import type { PrintSubmitResult } from '../types'
import { hasHung } from './submit-end'

const MAX_ATTEMPTS = 3
const PAUSE_MS = 2000

/**
 * Up to three attempts. A printer that has to be seen to ends them at once. Untouched is that of which no attempt
 * has brought anything out.
 */
export async function submitWithRetries(
  document: string,
  submit: () => Promise<PrintSubmitResult>,
  /** asked before each attempt */
  isWanted: () => boolean,
  /** so often the viewer may have to be ended: each time the next customers wait for a minute */
  mostHangs: number,
): Promise<PrintSubmitResult> {
  let isPartlyOut = false
  let hangs = 0
  for (let attempt = 1; ; attempt++) {
    if (!isWanted()) return takenBack()
    const place = `[AutoPrintQueueHandlerV2] ${document} 第 ${attempt}/${MAX_ATTEMPTS} 次提交`
    const result = await tryOnce(submit, place)
    if (result.success) return result
    const failure = { ...result }
    if (result.end === 'stuck') isPartlyOut = true
    if (isPartlyOut && (result.end === 'untouched' || result.end === 'unopened')) {
      failure.end = result.isPrinterError ? 'refused' : 'postponed'
    }
    if (failure.isPrinterError) {
      logWarn(LOG_ACTIONS.TASK_EXEC_WARN, `${place}失败，打印机异常，不再重试:`, failure.error)
      return failure
    }
    if (hasHung(failure.end)) hangs++
    const isLast = attempt === MAX_ATTEMPTS || hangs === mostHangs
    if (isLast || failure.end === 'unreadable') return failure
    logWarn(LOG_ACTIONS.TASK_EXEC_WARN, `${place}失败，${PAUSE_MS}ms 后重试:`, failure.error)
    await delay(PAUSE_MS)
  }
}

async function tryOnce(
  submit: () => Promise<PrintSubmitResult>,
  place: string,
): Promise<PrintSubmitResult> {
  try {
    return await submit()
  } catch (error) {
    logError(LOG_ACTIONS.TASK_EXEC_ERROR, `${place}异常:`, error)
    const end = isScriptError(error) ? 'unreadable' : 'postponed'
    return { success: false, error: stringifyArg(error), end }
  }
}

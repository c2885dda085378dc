import { printerWatch } from '../../main/printer-watch'
import { t } from '../../shared/messages'
import type { OrderItem } from '../../shared/records/print-task'
import { getLocalLogger } from '../base/local-logger'
import { LOG_ACTIONS } from '../base/log-actions'
import { logWarn, stringifyArg } from '../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { PrintRun } from './print-run'
import { endTakenBack } from './taken-back'
import type { TaskExecutionResult, ValidPrintItem } from './types'

/** What has to hold before a task prints: its printer is ready, and its files can be read. */
export const taskAdmission = {
  /** Null: the printer may get the task. Otherwise the run ends so. */
  async _gateCheckForTask(
    this: Handler,
    taskIndex: number,
    run: PrintRun,
    pendingItems: OrderItem[],
  ): Promise<TaskExecutionResult | null> {
    const { task, queueData, printerName } = run
    const refuse = async (reason: string, status: string) =>
      endTakenBack(this, run) ??
      this._abortTaskForPrinterError(
        taskIndex,
        task,
        queueData,
        printerName,
        pendingItems,
        reason,
        status,
      )
    // The answer for the task before says nothing about this one.
    this._printerCheckCache.delete(printerName)
    try {
      const { pass, status, errorMsg } = await this._resolvePrinterHealthGate(
        printerName,
        '任务入口',
      )
      const takenBack = endTakenBack(this, run)
      if (takenBack) return takenBack
      if (!pass && status === 'probe_failed') {
        const text = `[AutoPrintQueueHandlerV2] 打印机状态查询失败，任务 ${task.id} 稍后重试:`
        logWarn(LOG_ACTIONS.TASK_EXEC_WARN, text, errorMsg)
        return run.result({ success: false, needsRetry: true, error: errorMsg, errorType: status })
      }
      // It has begun to rest since its loop asked, where orders wait for it. A failed one nobody would bring back.
      if (status === 'circuit_open' && !this._isAbnormalMonitorActive(printerName)) {
        return run.result({ success: false, needsRetry: true, error: errorMsg })
      }
      if (!pass) return await refuse(errorMsg ?? '', status)
      if (!printerWatch.isWatchSourceEnabled()) {
        const result = { success: true, canContinue: true, status }
        this._printerCheckCache.set(printerName, { result, timestamp: Date.now() })
      }
      return null
    } catch (error) {
      const errMsg = stringifyArg(error)
      const details = { scene: 'gate_exception', printerName, errMsg }
      getLocalLogger().error(LOG_ACTIONS.GATE_PROBE, details)
      const text = `[AutoPrintQueueHandlerV2] 打印机 ${printerName} 检查异常，任务 ${task.id} 中止:`
      logWarn(LOG_ACTIONS.TASK_EXEC_WARN, text, errMsg)
      return refuse(`打印机检查异常: ${errMsg}`, 'check_exception')
    }
  },

  /** The items whose files can be printed, as they were ordered. Without one, the run ends with the result. */
  async _prevalidateTaskFiles(
    this: Handler,
    run: PrintRun,
    pendingItems: OrderItem[],
  ): Promise<{ validItems: ValidPrintItem[]; result?: TaskExecutionResult }> {
    const checked = await this._validatePrintFiles(pendingItems)
    const converted = checked.validItems.filter((item) => item.isProcessed)
    run.temporaryFiles.push(...converted.map((item) => item.filePath))
    const pageFaults = await this._applyPageRangeAndShrink(checked.validItems, run.temporaryFiles)
    const errorItems = [...checked.errorItems, ...pageFaults]
    const faulty = new Set(pageFaults.map(({ itemIndex }) => itemIndex))
    const validItems = checked.validItems.filter(({ itemIndex }) => !faulty.has(itemIndex))
    const takenBack = endTakenBack(this, run)
    if (takenBack) return { validItems, result: takenBack }
    // What looks into files ends a little earlier than the program, and then no file is to blame.
    if (errorItems.length && (this.hasEnded || this._handOvers.areStopped)) {
      return { validItems, result: run.result({ success: false, needsRetry: true }) }
    }
    if (errorItems.length) await this._reportFileErrorsToBackend(errorItems, run.task)
    if (validItems.length) return { validItems }
    const message = t('main.queue.allFilesError')
    const outcome = { success: false, message, errorType: 'order_related' } as const
    return { validItems, result: await run.archive(this, outcome) }
  },
}

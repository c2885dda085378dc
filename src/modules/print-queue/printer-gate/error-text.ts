import { withoutPc } from '../../../shared/printer-host'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'

/** "【alias-name】：reason", perhaps of another alias */
const FRAMED = /^【[^】]+】[：:]\s*(.+)$/

/** How the shop, the customer and the cloud read of a printer's trouble. */
export const printerErrorText = {
  /** Without the task's alias, the printer's own one counts, never that of another printer. */
  _formatErrorMessage(
    this: Handler,
    printerName: string,
    reason?: string | null,
    alias?: string | null,
  ): string {
    const bare = FRAMED.exec(reason ?? '')?.[1] ?? reason
    const known = alias || this._printerAliasMap.get(printerName)
    const name = withoutPc(printerName)
    return `【${known ? `${known}-${name}` : name}】：${bare || '未知错误'}`
  },
}

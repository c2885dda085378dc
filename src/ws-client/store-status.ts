import { getLocalLogger, LOG_ACTIONS } from '../modules/base/local-logger'
import type { MainEvents } from '../shared/bridge/events'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { Frame } from './types'

export const storeStatus = {
  /** The store opened or closed for orders. Only the log and the page are interested. */
  handleStoreStatusChange(this: Client, notice: Frame): void {
    const { is_open, business_hours_mode, business_hours, timestamp, device_unique_id } = notice
    const reason = notice.reason || ''
    console.log(
      `[门店状态] 收到状态变更通知: device=${device_unique_id}, is_open=${is_open}, reason=${reason}`,
    )
    getLocalLogger().info(LOG_ACTIONS.STORE_STATUS_CHANGED, {
      detail: `门店状态变更：${is_open === true ? '接单' : '不接单'}（${reason}）`,
    })
    const status = { is_open, business_hours_mode, business_hours, reason, timestamp }
    this.safeSendToRenderer('store-status-changed', status as MainEvents['store-status-changed'])
  },
}

import { notBuilt } from '../shared/not-built'
import type { CloudId } from '../shared/records/cloud'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import type { Frame } from './types'

/** Catches up on what came while the link was down. */
export const offlineReplay = {
  processOfflineMessages(this: Client): Promise<void> {
    return notBuilt('processOfflineMessages')
  },
  requestOfflineMessages(this: Client): void {
    notBuilt('requestOfflineMessages')
  },
  handleOfflineMessagesResponse(this: Client, ...args: [message: Frame]): void {
    notBuilt('handleOfflineMessagesResponse', args)
  },
  isOrderNotified(
    this: Client,
    ...args: [orderId: CloudId, orderSn?: CloudId, groupId?: CloudId | null]
  ): { inQueue: boolean; inRecords: boolean } {
    return notBuilt('isOrderNotified', args)
  },
  markOrderAsNotified(this: Client, ...args: [orderId: CloudId, orderSn?: CloudId]): void {
    notBuilt('markOrderAsNotified', args)
  },
  loadQueueFromFile(this: Client): Promise<boolean> {
    return notBuilt('loadQueueFromFile')
  },
}

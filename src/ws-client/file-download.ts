import { notBuilt } from '../shared/not-built'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData, OrderFileInfo } from '../shared/records/order-data'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'

/** Fetches the files of an order; under its final name a file is always whole. */
export const fileDownload = {
  downloadFileFromOrderInfo(
    this: Client,
    ...args: [
      file: OrderFileInfo,
      order: OrderData,
      orderId: CloudId | undefined,
      targetPath: string,
    ]
  ): Promise<void> {
    return notBuilt('downloadFileFromOrderInfo', args)
  },
  downloadFile(this: Client, ...args: [address: string, targetPath: string]): Promise<string> {
    return notBuilt('downloadFile', args)
  },
}

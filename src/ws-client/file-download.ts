import fs from 'node:fs'
import path from 'node:path'
import { getOrCreateDefaultDownloadDir } from '../modules/auto-print/download-dir'
import { noteMade } from '../modules/auto-print/made-in-this-run'
import type { CloudId } from '../shared/records/cloud'
import type { OrderData, OrderFileInfo } from '../shared/records/order-data'
import type { TerminalSocketClient as Client } from '../terminal-socket-client'
import { type FetchTurn, TakenBack } from './fetch-turn'
import { fetchFile } from './file-transfer'

const MOST_LISTED = 100

/** Fetches the files of an order; under its final name a file is always whole. */
export const fileDownload = {
  async getFileSaveDir(this: Client): Promise<string> {
    const folder = this.getFileSaveDirSync()
    console.log(`[WebSocket] order files go to ${folder}`)
    return folder
  },

  getFileSaveDirSync(this: Client): string {
    return getOrCreateDefaultDownloadDir()
  },

  /** A file that lies on disk already is used again. An entry without address or name is passed over. */
  async downloadFileFromOrderInfo(
    this: Client,
    file: OrderFileInfo,
    order: OrderData,
    _orderId: CloudId | undefined,
    targetPath: string,
    turn?: FetchTurn,
  ): Promise<void> {
    const address = file?.file_path || file?.path || file?.url
    const name = file?.file_name || file?.name || file?.fileName
    if (!address || !name) return
    const folder = path.dirname(targetPath)
    await fs.promises.mkdir(folder, { recursive: true })
    noteMade(folder)
    // Nothing waits between these looks and the entry in the table, so no file is fetched twice at once.
    const table = this._fileDownloadInFlight
    for (let other = table.get(targetPath); other; other = table.get(targetPath)) {
      console.log(`[WebSocket] ${targetPath} is on its way already`)
      turn?.stepAside()
      if (await hasCome(other, turn)) return
    }
    if (isPresent(targetPath)) {
      console.log(`[WebSocket] ${targetPath} is there already`)
      keepForAnotherDay(folder)
    } else await startDownload(this, address, targetPath, turn)
    this.safeSendToRenderer('file-downloaded-for-print', {
      filePath: targetPath,
      orderId: order?.id || order?.order_id,
      orderData: inBrief(order),
      fileInfo: file,
      timestamp: Date.now(),
    })
  },

  downloadFile(
    this: Client,
    address: string,
    targetPath: string,
    turn?: FetchTurn,
  ): Promise<string> {
    return fetchFile(address, targetPath, turn)
  },
}

/** False when the file was broken off since another order for which it came was taken back. */
async function hasCome(download: Promise<string>, turn: FetchTurn | undefined) {
  try {
    await download
    return true
  } catch (error) {
    if (error instanceof TakenBack && turn?.isWanted()) return false
    throw error
  }
}

function startDownload(
  client: Client,
  address: string,
  targetPath: string,
  turn: FetchTurn | undefined,
) {
  const table = client._fileDownloadInFlight
  const download = client
    .downloadFile(address, targetPath, turn)
    .finally(() => table.delete(targetPath))
  table.set(targetPath, download)
  return download
}

/** An order goes along with each of its files: with thousands of them it would take minutes to send. */
function inBrief(order: OrderData): OrderData {
  const { items, order_items, files, ...rest } = order ?? {}
  const lists = [items, order_items, files]
  return lists.some((list) => Array.isArray(list) && list.length > MOST_LISTED) ? rest : order
}

const isPresent = (file: string) => (fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0) > 0

/** The cleaner deletes a task's folder by its age, and the order that needs it may still wait for long. */
function keepForAnotherDay(folder: string) {
  const now = new Date()
  try {
    fs.utimesSync(folder, now, now)
  } catch (error) {
    console.warn(`[WebSocket] ${folder} keeps its age:`, error)
  }
}

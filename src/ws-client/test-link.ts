import fs from 'node:fs'
import { app, type BrowserWindow } from 'electron'
import { vi } from 'vitest'
import { type Cloud, type CloudOptions, startCloud } from '../../sim/cloud'
import { Happenings } from '../../sim/cloud/happenings'
import { getDefaultDownloadDir } from '../modules/auto-print/download-dir'
import { silence } from '../modules/test-tools/silence'
import { windUntilDone } from '../modules/test-tools/wind-on'
import { getUnifiedQueueManager } from '../modules/unified-queue-manager'
import { shellState } from '../shell-state'
import { type SocketClientOptions, TerminalSocketClient } from '../terminal-socket-client'

export const device = 'd'.repeat(64)

/** Something that the operator sees, or the printers notice. */
interface Told {
  channel: string
  payload: unknown
}

interface ShopOptions extends CloudOptions {
  /** goes on only when it is wound on */
  clockStands?: boolean
}

/**
 * A shop with its cloud: the link and the store are real, the desktop and the printers only note what they
 * are told. Its clock goes on by itself and can be wound on.
 */
export interface Shop {
  cloud: Cloud
  told: Happenings<Told>
  /** the next event for the page, or one of: pop-up, printers are woken, order is through, order failed */
  hear(channel: string): Promise<unknown>
  /** what the page and the operator were told so far under this name */
  heard(channel: string): unknown[]
  startLink(options?: SocketClientOptions): TerminalSocketClient
  /** the same, with the start over and the missed messages asked for */
  linkUp(options?: SocketClientOptions): Promise<TerminalSocketClient>
  close(): Promise<void>
}

export async function openShop({
  clockStands = false,
  ...options
}: ShopOptions = {}): Promise<Shop> {
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'],
    shouldAdvanceTime: !clockStands,
  })
  silence()
  const cloud = await startCloud(options)
  process.env.WEBSOCKET_URL = `${cloud.url.replace('http', 'ws')}/ws`
  const told = new Happenings<Told>()
  const clients: TerminalSocketClient[] = []
  const tell = (channel: string, payload?: unknown) => told.add({ channel, payload })
  const alive = { isDestroyed: () => false }
  const mainWindow = { ...alive, webContents: { ...alive, send: tell } } as unknown as BrowserWindow
  shellState.autoPrintQueueHandler = {
    getQueueStatus: () => ({ isPaused: false }),
    startAllPrinterQueues: async () => tell('printers are woken'),
    warmUpPrinterGate: async (printer: string) => tell('gate warm-up', printer),
    _isTaskBeingExecuted: () => false,
  } as unknown as typeof shellState.autoPrintQueueHandler

  const shop: Shop = {
    cloud,
    told,
    hear: async (channel) =>
      (await told.next(`"${channel}" was told`, (entry) => entry.channel === channel)).payload,
    heard: (channel) =>
      told.all.filter((entry) => entry.channel === channel).map(({ payload }) => payload),
    startLink(linkOptions) {
      const client = new TerminalSocketClient({ mainWindow, ...linkOptions })
      const floatingNotification = {
        showNotification: (title: string) => tell('pop-up', title),
        showNewOrderNotification: () => tell('pop-up', 'new order'),
      }
      const takeOrderIn = client.handleNewPrintOrder
      const handleNewPrintOrder: typeof takeOrderIn = async (...order) => {
        const outcome = await takeOrderIn.call(client, ...order).then(
          () => undefined,
          (error: Error) => error,
        )
        tell(outcome ? 'order failed' : 'order is through', outcome?.message)
        if (outcome) throw outcome
      }
      const openSocket = client.connect
      const connect = () => {
        openSocket.call(client)
        client.ws?.on('message', (data) => tell(`frame ${JSON.parse(String(data)).type}`))
      }
      Object.assign(client, { floatingNotification, handleNewPrintOrder, connect })
      client.setDeviceUniqueId(device)
      client.connect()
      clients.push(client)
      return client
    },
    async linkUp(linkOptions) {
      const client = shop.startLink(linkOptions)
      await shop.hear('frame registration_success')
      await vi.advanceTimersByTimeAsync(10_500)
      await shop.hear('frame offline_messages_response')
      return client
    },
    async close() {
      for (const client of clients) client.disconnect()
      await cloud.stop()
      await windUntilDone(getUnifiedQueueManager().startEmpty())
      // The next cloud may give its orders the same ids.
      for (const left of [getDefaultDownloadDir(), app.getPath('userData')]) {
        fs.rmSync(left, { recursive: true, force: true })
        fs.mkdirSync(left)
      }
      shellState.autoPrintQueueHandler = null
      vi.useRealTimers()
      vi.restoreAllMocks()
    },
  }
  return shop
}

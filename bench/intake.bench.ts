import { fork } from 'node:child_process'
import { once } from 'node:events'
import { serialize } from 'node:v8'
import type { BrowserWindow } from 'electron'
import { getUnifiedQueueManager } from '../src/modules/unified-queue-manager'
import type { ArchiveEntry } from '../src/shared/records/queue-data'
import { TerminalSocketClient } from '../src/terminal-socket-client'
import { longestBlock, ms, sampleTasks, timed } from './store.bench'

const DEVICE = 'b'.repeat(64)
const KNOWN = 21
const MISSED = 300
/** A shop that has printed for a while. */
const RECORDS = 1000

/** From the order server's frames to tasks on disk. The cloud runs in a process of its own. */
export async function benchIntake(): Promise<string[]> {
  const log = `${process.env.SIM_PC}/cloud.jsonl`
  const cloud = fork('out/sim/cloud.cjs', ['--port', '0', '--log', log], { stdio: 'ignore' })
  const [{ environments }] = await once(cloud, 'message')
  const { api, orderServer } = environments.prod
  process.env.WEBSOCKET_URL = orderServer
  const order = (times: number) =>
    fetch(`${api}/_control/order?device=${DEVICE}&times=${times}`, { method: 'POST' })

  const { log: print, warn } = console
  // Each order has its lines.
  Object.assign(console, { log() {}, warn() {} })
  await getUnifiedQueueManager().startEmpty()
  await order(KNOWN)
  const lines = [await benchKnownFiles()]
  await order(MISSED)
  lines.push(await benchMissed())
  Object.assign(console, { log: print, warn })
  cloud.disconnect()
  return lines
}

/** Completes with the frames of so many orders when each is confirmed. */
async function takeOrders(client: TerminalSocketClient, count: number): Promise<string[]> {
  const frames: string[] = []
  const { handleMessage, sendOrderReceivedConfirmation } = client
  await new Promise<void>((resolve) => {
    const confirmed = new Set<unknown>()
    Object.assign(client, {
      handleMessage(text: string) {
        if (text.startsWith('{"type":"new_print_order"')) frames.push(text)
        return handleMessage.call(client, text)
      },
      sendOrderReceivedConfirmation(...order: Parameters<typeof sendOrderReceivedConfirmation>) {
        sendOrderReceivedConfirmation.apply(client, order)
        if (confirmed.add(order[0]).size === count) resolve()
      },
    })
    client.connect()
  })
  return frames
}

/** Its page gets all events; windows on the desktop are not what is measured here. */
function createClient() {
  const alive = { isDestroyed: () => false }
  const webContents = { ...alive, send: (_: string, data: unknown) => serialize(data) }
  const mainWindow = { ...alive, webContents } as unknown as BrowserWindow
  const client = new TerminalSocketClient({ mainWindow })
  Object.assign(client, { floatingNotification: null, isAppStartingUp: false })
  client.setDeviceUniqueId(DEVICE)
  return client
}

async function benchKnownFiles() {
  const client = createClient()
  const frames = new Set(await takeOrders(client, KNOWN))
  await getUnifiedQueueManager().startEmpty()
  client.notifiedOrdersCache.clear()
  const times: number[] = []
  for (const frame of frames) times.push(await timed(() => client.handleMessage(frame)))
  client.disconnect()
  const median = times.sort((a, b) => a - b)[times.length >> 1] ?? 0
  return `an order whose files are there: stored ${ms(median)} after its frame`
}

async function benchMissed() {
  const records = sampleTasks(RECORDS, 'old') as ArchiveEntry[]
  await getUnifiedQueueManager().writeRecordsData({ success: records })
  const client = createClient()
  let time = 0
  const block = await longestBlock(async () => {
    time = await timed(() => takeOrders(client, MISSED))
  })
  client.disconnect()
  return `${MISSED} missed orders, fetched and stored: ${ms(time)}, longest block ${ms(block)}`
}

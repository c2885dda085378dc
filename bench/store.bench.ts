import fs from 'node:fs'
import { monitorEventLoopDelay, performance } from 'node:perf_hooks'
import { serialize } from 'node:v8'
import type { BrowserWindow } from 'electron'
import { AutoPrintQueueHandlerV2 } from '../src/modules/print-queue-handler'
import { getUnifiedQueueManager, UnifiedQueueManager } from '../src/modules/unified-queue-manager'
import type { PrintTask } from '../src/shared/records/print-task'

const BURST = 1000
const STOCK = 2000
/** as many as each list of the records may hold */
const SUCCESS = 1000
const PARTIAL = 500

/** An order of three files, with the fields that the cloud usually fills. */
function sampleTask(id: string): PrintTask {
  const items = Array.from({ length: 3 }, (_, index) => ({
    order_item_id: `${id}-${index}`,
    product_name: 'A4 黑白打印',
    file_name: `第${index + 1}章 复习资料.pdf`,
    file_url: `https://files.example/orders/${id}/${index}/document.pdf?signature=0123456789abcdef`,
    print_url: `C:\\Users\\shop\\AppData\\Local\\Temp\\print_downloads\\${id}_Front\\${index}.pdf`,
    copy_num: 1,
    page_range: '1-20',
    paper_size: 'A4',
    color_type: 'black',
    print_way: 'double',
    page_total: 20,
    retry_count: 0,
  }))
  return { id, order_id: id, order_sn: `SN${id}`, target_printer: 'Front', printer_type: 1, items }
}

export const sampleTasks = (count: number, prefix: string) =>
  Array.from({ length: count }, (_, index) => sampleTask(`${prefix}${index}`))

export async function timed(work: () => unknown) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The longest time for which the program could do nothing else. */
export async function longestBlock(work: () => unknown) {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  const settle = () => new Promise((resolve) => setTimeout(resolve, 10))
  delay.enable()
  await settle()
  await work()
  await settle()
  delay.disable()
  return delay.max / 1e6
}

export const ms = (time: number) => `${time.toFixed(1)} ms`

/** What the task store costs, beside a bare write of the same bytes. */
export async function benchStore(): Promise<string[]> {
  const store = getUnifiedQueueManager()
  const file = store.getQueueFilePath() ?? ''
  const bareWrite = () => timed(() => fs.promises.writeFile(`${file}.bare`, fs.readFileSync(file)))

  const { writeFile } = fs.promises
  let writes = 0
  fs.promises.writeFile = (...args) => {
    writes++
    return writeFile(...args)
  }
  const burst = await timed(async () => {
    const added = sampleTasks(BURST, 'new').map(async (task, index) => {
      await new Promise((resolve) => setTimeout(resolve, index / 2))
      await store.addTask(task)
    })
    await Promise.all(added)
  })
  fs.promises.writeFile = writeFile
  const burstLine = `${BURST} new tasks within ${BURST / 2} ms: on disk after ${ms(burst)} by ${writes} writes; one bare write ${ms(await bareWrite())}`

  const handler = new AutoPrintQueueHandlerV2()
  const archive = sampleTasks(STOCK, 'old').map((task) =>
    handler._buildArchiveEntry(task, 'success'),
  )
  const queue = sampleTasks(STOCK, 'task')
  await store.writeQueueData({ queue, lastUpdated: '' })
  await store.writeRecordsData({
    success: archive.slice(0, SUCCESS),
    partial: archive.slice(SUCCESS, SUCCESS + PARTIAL),
    failed: archive.slice(SUCCESS + PARTIAL),
  })
  const alive = { isDestroyed: () => false }
  const webContents = { ...alive, send: (_: string, data: unknown) => serialize(data) }
  store.setMainWindow({ ...alive, webContents } as unknown as BrowserWindow)

  const steps = {
    'adding a task': () => store.addTask(sampleTask('one more')),
    'archiving a task': () => handler.archiveTaskToRecords(sampleTask('task7'), 'success'),
    'removing a task': () => store.removeTask('task8', { skipAbandon: true }),
    'loading both files at the start': () => new UnifiedQueueManager().stopConsistencyCheck(),
    'the recovery at the start': () => store.syncOfflineTasks(),
    'the consistency check': () => store._checkConsistency(),
  }
  const lines = [burstLine, `${STOCK} tasks and ${STOCK} records, longest block of the event loop:`]
  for (const [name, step] of Object.entries(steps)) {
    lines.push(`  ${name}: ${ms(await longestBlock(step))}`)
  }
  const text = fs.readFileSync(file)
  lines.push(`  bare write: ${ms(await longestBlock(() => writeFile(`${file}.bare`, text)))}`)
  fs.rmSync(`${file}.bare`)
  return lines
}

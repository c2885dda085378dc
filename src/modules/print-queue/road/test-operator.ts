import type { PrintTask } from '../../../shared/records/print-task'
import { RECORD_TYPES } from '../../../shared/records/queue-data'
import { delay } from '../../../shared/time-limit'
import { pick } from '../../test-tools/random-numbers'
import type { UnifiedQueueManager } from '../../unified-queue-manager'
import { allOf } from './test-ledger'
import type { Program, TestShop } from './test-shop'

/** Clicks on anything of the print board. */
export function operate({ ledger, random }: TestShop, { store, handler }: Program) {
  // Not made yet: the board refuses every click.
  if (!handler) return
  const list = pick(random, RECORD_TYPES)
  const records = store.getRecords()[list]
  const record = records.length ? pick(random, records) : undefined
  const task = store.queue.length ? pick(random, store.queue) : undefined
  /** Whatever memory has let go is told as deleted; a crash can undo it until the disk has followed. */
  const whenGone = async () => {
    const written = [store.changeQueue(() => {}), store.changeRecords(() => {})]
    return Promise.all(written).then(
      () => 'yes' as const,
      () => 'perhaps' as const,
    )
  }
  const isGone = (entry: PrintTask) => !allOf(store).some(({ id }) => id === entry.id)
  const remove = async (entry: PrintTask, type: string) => {
    const { success } = await handler.deleteQueueTask(entry.id, type)
    // An order that lies partly in the tray stays, as a record.
    if (!isGone(entry)) return 'no'
    return success ? whenGone() : 'perhaps'
  }

  const luck = random()
  if (luck < 0.1) handler.pauseQueue()
  else if (luck < 0.5) handler.resumeQueue()
  else if (luck < 0.6) void handler.moveTaskToTop(task?.id ?? '')
  else if (luck < 0.65 && task) void ledger.giveUp(task, remove(task, 'received'), true)
  else if (luck < 0.67 && record) void ledger.giveUp(record, remove(record, list))
  else if (luck < 0.675) {
    const cleared = handler.clearRecords(list)
    for (const entry of records) {
      void ledger.giveUp(
        entry,
        cleared.then(({ success }) => (success ? whenGone() : 'perhaps')),
      )
    }
  } else if (record && list !== 'success') {
    const isFull = list === 'failed'
    void handler[isFull ? 'retryAllFailedItems' : 'retryPartialFailedItems'](record.id)
    if (store.getTask(record.id)) ledger.printAgain(record, isFull)
  }
}

/**
 * Answers the question about what was printing when the program last ended: delete it, or let it print.
 * Null when the question has gone with its window.
 */
export async function decide(
  { ledger, random, isCalm }: Pick<TestShop, 'ledger' | 'random' | 'isCalm'>,
  store: UnifiedQueueManager,
  orders: string[],
  isAsked: () => boolean,
) {
  await delay(1000 + random() * 14_000)
  if (!isAsked()) return null
  const isDeleted = random() < 0.2 && !isCalm
  for (const task of store.queue) {
    // After a crash of the page he may be asked once more about one that he wanted to be printed.
    const isMeant = orders.includes(String(task.order_sn))
    if (isMeant && isDeleted) ledger.countWhole(task)
    if (isDeleted && isMeant) void ledger.giveUp(task, Promise.resolve('perhaps'))
    if (!isDeleted && task.wasProcessing) ledger.printAgain(task)
  }
  return isDeleted ? 0 : 1
}

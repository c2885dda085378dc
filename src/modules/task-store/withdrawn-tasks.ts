import type { PrintTask } from '../../shared/records/print-task'
import { matchOrderItem } from '../order/order-match'

/** What is being printed has long ended when so many others have been taken back. */
const MOST_TASKS = 1000

/** What the cloud has taken back. The paper may come out all the same, and its record tells what was said last. */
export class WithdrawnTasks {
  private readonly tasks = new Map<string, PrintTask>()

  note({ id, order_id, order_sn, order_no, pushed_at }: PrintTask, isCancelled: boolean) {
    this.tasks.set(id, { id, order_id, order_sn, order_no, pushed_at, isCancelled })
    const [oldest = ''] = this.tasks.keys()
    if (this.tasks.size > MOST_TASKS) this.tasks.delete(oldest)
  }

  /** Also what went to another terminal before is not to be printed any more. */
  cancel(orderId: string, orderSn: string) {
    for (const task of this.tasks.values()) {
      if (matchOrderItem(task, orderId, orderSn)) task.isCancelled = true
    }
  }

  /** The run that has printed it does not know which push was the last. */
  mark(entry: PrintTask): PrintTask {
    const { isCancelled, pushed_at } = this.tasks.get(entry.id) ?? {}
    return isCancelled ? { ...entry, isCancelled, pushed_at } : entry
  }
}

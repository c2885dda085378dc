import type { PrintTask } from '../../shared/records/print-task'

/** What the cloud asked for: an order, or one more print of it. */
interface Ask {
  /** some servers send it at another time whenever they do */
  pushedAt: string[]
  /** also when the terminal has printed it since the last cancellation */
  isReprint: boolean
  ending?: 'printed' | 'deleted'
}

/** One printer's part of an order. */
export interface OwedPart {
  orderId: number
  groupId: number | null
  asks: Ask[]
  /** how many of them are printed, or were deleted by the operator */
  done: number
  /** what the cloud did last, if it has taken the order back */
  ending?: string
  /** the cloud was told to give the whole order to somebody else, though only another part was deleted */
  isDoubtful?: boolean
  /** it was printed, and not cancelled since: the same push would not print it again */
  isRecorded: boolean
}

/** What was asked of the terminal last, compared with what it holds. */
export class Ledger {
  readonly parts: OwedPart[] = []
  readonly story: string[] = []
  readonly faults: string[] = []
  /** what was taken back may print all the same */
  forgivesReturns = false

  tell(event: string) {
    this.story.push(`${new Date().toISOString().slice(11, 23)} ${event}`)
  }

  ask(part: OwedPart, pushedAt: string, isReprint: boolean) {
    part.asks.push({ pushedAt: [pushedAt], isReprint })
    part.ending = undefined
    part.isDoubtful = undefined
  }

  partOf({ order_id, group_id }: PrintTask) {
    return this.parts.find(
      ({ orderId, groupId }) => orderId === Number(order_id) && groupId === (group_id ?? null),
    ) as OwedPart
  }

  /** The task is printed or deleted, and with it all that it stands for. */
  settle(task: PrintTask, isPrinted: boolean) {
    const part = this.partOf(task)
    const heard = part.asks.findLastIndex(
      ({ pushedAt }) => !task.pushed_at || pushedAt.includes(task.pushed_at),
    )
    part.done = Math.max(part.done, heard + 1)
    const ask = part.asks[heard]
    if (ask?.ending && !this.forgivesReturns) {
      this.complain(
        `order ${part.orderId}, part ${part.groupId} is back after it was ${ask.ending}`,
      )
    }
    if (ask) ask.ending = isPrinted ? 'printed' : 'deleted'
    if (!isPrinted) return
    part.isRecorded = part.ending !== 'cancel'
    while (part.asks[part.done] && !part.asks[part.done]?.isReprint) part.done++
  }

  /** Nothing has come out of it, and it waits again. */
  reopen(task: PrintTask) {
    const part = this.partOf(task)
    const failed = part.asks.findLastIndex(
      ({ pushedAt }) => !task.pushed_at || pushedAt.includes(task.pushed_at),
    )
    this.tell(`order ${part.orderId}, part ${part.groupId} waits again`)
    const ask = part.asks[failed]
    if (ask) ask.ending = undefined
    // Else the terminal has yet to hear that nobody wants it any more.
    if (part.ending) return
    part.done = Math.min(part.done, failed)
    part.isRecorded = false
  }

  compare(queue: readonly PrintTask[]) {
    for (const part of this.parts) {
      const { orderId, groupId, asks, done, ending } = part
      const waiting = queue.filter((task) => this.partOf(task) === part).length
      if (part.isDoubtful && waiting < 2) {
        if (!waiting) part.done = asks.length
        continue
      }
      const owed = !ending && done < asks.length ? 1 : 0
      if (waiting === owed) continue
      if (this.forgivesReturns && waiting > owed) continue
      const where = `${waiting} times in the queue instead of ${owed}`
      this.complain(`order ${orderId}, part ${groupId} stands ${where}`)
    }
  }

  complain(fault: string) {
    this.faults.push([fault, ...this.story].join('\n'))
  }
}

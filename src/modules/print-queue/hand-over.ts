import path from 'node:path'
import type { HandedOverJob } from '../../shared/records/print-task'
import type { AutoPrintQueueHandlerV2 as Handler } from '../print-queue-handler'
import type { PrintRun } from './print-run'
import type { TaskPrintJob } from './types'

/**
 * One document on its way to Windows, noted with its task: Windows prints it without this program, and after
 * a stop the next start has to know of it. Each step completes when the note is on disk, and none fails.
 */
export class HandOver {
  private readonly note: HandedOverJob

  constructor(
    private readonly handler: Handler,
    private readonly run: PrintRun,
    jobs: TaskPrintJob[],
  ) {
    this.note = {
      document: '',
      ids: [],
      isWhole: false,
      hasCover: jobs.some(({ orderItem }) => !orderItem),
      items: jobs.flatMap(({ orderItem }) =>
        orderItem ? (run.task.items?.indexOf(orderItem) ?? []) : [],
      ),
    }
  }

  /** The viewer is about to start. */
  begins(file: string): Promise<void> {
    this.note.document = path.win32.basename(file)
    this.run.task.handedOver = [...this.others(), this.note]
    return this.store()
  }

  /** Windows has all of it: from now on it comes out, whatever becomes of this program. */
  async isWhole(ids: Iterable<number>): Promise<void> {
    const known = this.note.isWhole && this.note.ids.length > 0
    this.note.ids = [...ids]
    if (known) return
    this.note.isWhole = true
    await this.store()
  }

  /** Windows is about to be told to delete it, or has never got it. */
  async isTakenBack(): Promise<void> {
    const { task } = this.run
    if (!task.handedOver?.includes(this.note)) return
    task.handedOver = this.others()
    await this.store()
  }

  private others() {
    return (this.run.task.handedOver ?? []).filter((other) => other !== this.note)
  }

  private store() {
    return this.handler._writeBackFallbackTaskState(this.run.task)
  }
}

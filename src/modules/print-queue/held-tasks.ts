import type { PrintTask } from '../../shared/records/print-task'

/**
 * The tasks that are being printed: taken by their printer's loop, or submitted and not confirmed yet.
 * Nobody may take, delete, fail or set back one of them.
 */
export class HeldTasks {
  /** by printer, the latest of its held tasks: what the board, the pause and the shell look at */
  readonly byPrinter = new Map<string, PrintTask>()
  readonly #all = new Map<string, { printerName: string; task: PrintTask }>()

  /** Holds a task until `release`, also when the printer's loop goes on to the next one. */
  hold(printerName: string, task: PrintTask) {
    this.#all.set(task.id, { printerName, task })
    this.byPrinter.set(printerName, task)
  }

  isHeld(taskId: string) {
    return this.#all.has(taskId)
  }

  /** Whether it is held in this very run, whose copy `task` is: a task can be taken anew at once. */
  holds(task: PrintTask) {
    return this.#all.get(task.id)?.task === task
  }

  /** True when this was the last held task of all printers. */
  release(taskId: string): boolean {
    const held = this.#all.get(taskId)
    if (!held) return false
    this.#all.delete(taskId)
    if (this.byPrinter.get(held.printerName)?.id === taskId) this.#showAnother(held.printerName)
    return this.#all.size === 0
  }

  /** For a program that ends: nobody waits for them any more, and still nobody may touch them. */
  hideAll() {
    this.byPrinter.clear()
  }

  #showAnother(printerName: string) {
    const others = [...this.#all.values()].filter((other) => other.printerName === printerName)
    const latest = others.at(-1)
    if (latest) this.byPrinter.set(printerName, latest.task)
    else this.byPrinter.delete(printerName)
  }
}

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UnifiedQueueManager } from './modules/unified-queue-manager'
import { shellState } from './shell-state'
import { offerTaskRecovery } from './task-recovery-choice'

const answer = vi.hoisted(() => vi.fn())
vi.mock('./main/task-recovery', () => ({ showTaskRecoveryDialog: answer }))

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  shellState.autoPrintQueueHandler = null
})

const tasks = ['1', '2'].map((id) => ({ id, orderNo: id, orderSn: id }))

test.each`
  choice      | printsFor   | appliedAfter
  ${'delete'} | ${0}        | ${0}
  ${'skip'}   | ${0}        | ${0}
  ${'delete'} | ${1200}     | ${1500}
  ${'delete'} | ${Infinity} | ${90_000}
`(
  '$choice, with a task that prints for $printsFor ms more',
  async ({ choice, printsFor, appliedAfter }) => {
    const start = Date.now()
    shellState.autoPrintQueueHandler = {
      get currentlyPrintingTasks() {
        return new Map(Date.now() - start < printsFor ? [['Laser', {}]] : [])
      },
    } as typeof shellState.autoPrintQueueHandler
    const changes: unknown[] = []
    const note = (...change: unknown[]) => {
      changes.push([...change, Date.now() - start])
      // One change that does not reach the disk must not cost the others theirs.
      return changes.length === 1 ? Promise.reject(new Error('disk full')) : Promise.resolve(true)
    }
    const store = { removeTask: note, updateTask: note } as unknown as UnifiedQueueManager

    answer.mockResolvedValue(choice === 'delete' ? 0 : 1)
    const applied = offerTaskRecovery(store, tasks)
    await vi.advanceTimersByTimeAsync(100_000)
    await applied
    const change = choice === 'delete' ? [] : [{ wasProcessing: false }]
    expect(changes).toEqual(tasks.map(({ id }) => [id, ...change, appliedAfter]))
  },
)

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flags } from './main/closing/exit-flag'
import type { UnifiedQueueManager } from './modules/unified-queue-manager'
import { shellState } from './shell-state'
import { offerTaskRecovery } from './task-recovery-choice'

const answer = vi.hoisted(() => vi.fn())
vi.mock('./main/closing/task-recovery', () => ({ showTaskRecoveryDialog: answer }))

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  shellState.autoPrintQueueHandler = null
  flags.forceQuit = false
})

const tasks = ['1', '2'].map((id) => ({ id, orderNo: id, orderSn: id }))

test.each`
  choice      | printsFor   | appliedAfter
  ${'delete'} | ${0}        | ${0}
  ${'skip'}   | ${0}        | ${0}
  ${'delete'} | ${1200}     | ${1500}
  ${'delete'} | ${Infinity} | ${90_000}
`(
  '$choice, with one of the tasks printing for $printsFor ms more',
  async ({ choice, printsFor, appliedAfter }) => {
    const start = Date.now()
    shellState.autoPrintQueueHandler = {
      _isTaskBeingExecuted: (id) => id === '2' && Date.now() - start < printsFor,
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
    expect(await applied).toBe(true)
    const change = choice === 'delete' ? [] : [{ wasProcessing: false }]
    expect(changes).toEqual(tasks.map(({ id }) => [id, ...change, appliedAfter]))
  },
)

test.each`
  what                                         | choice  | forceQuit | decided
  ${'a dialog that ended with its window'}     | ${null} | ${false}  | ${false}
  ${'a countdown that ran out during the end'} | ${1}    | ${true}   | ${false}
  ${'a deletion asked for during the end'}     | ${0}    | ${true}   | ${true}
`('$what decides: $decided', async ({ choice, forceQuit, decided }) => {
  const change = vi.fn(async () => {})
  const store = { removeTask: change, updateTask: change } as unknown as UnifiedQueueManager
  answer.mockResolvedValue(choice)
  flags.forceQuit = forceQuit
  expect(await offerTaskRecovery(store, tasks)).toBe(decided)
  expect(change).toHaveBeenCalledTimes(decided ? 2 : 0)
})

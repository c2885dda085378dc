import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flags } from './main/closing/exit-flag'
import type { PrintQueueHandler } from './main/collaborators'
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
  flags.forceQuit = false
})

const standIn = (members: Partial<PrintQueueHandler>) =>
  ({ _isTaskBeingExecuted: () => false, ...members }) as PrintQueueHandler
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
    const changes: unknown[] = []
    const endInterruption = (...change: unknown[]) => {
      changes.push([...change, Date.now() - start])
      // One change that does not reach the disk must not cost the others theirs.
      return changes.length === 1 ? Promise.reject(new Error('disk full')) : Promise.resolve()
    }
    const _isTaskBeingExecuted = (id: string) => id === '2' && Date.now() - start < printsFor

    answer.mockResolvedValue(choice === 'delete' ? 0 : 1)
    const applied = offerTaskRecovery(standIn({ endInterruption, _isTaskBeingExecuted }), tasks)
    await vi.advanceTimersByTimeAsync(100_000)
    expect(await applied).toBe(true)
    expect(changes).toEqual(tasks.map(({ id }) => [id, choice !== 'delete', appliedAfter]))
  },
)

test('no order waits for another whose printer does not give its half document back', async () => {
  const endInterruption = vi.fn(() => new Promise<void>(() => {}))
  answer.mockResolvedValue(1)
  const applied = offerTaskRecovery(standIn({ endInterruption }), tasks)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await applied).toBe(true)
  expect(endInterruption).toHaveBeenCalledTimes(2)
})

test.each`
  what                                         | choice  | forceQuit | decided
  ${'a dialog that ended with its window'}     | ${null} | ${false}  | ${false}
  ${'a countdown that ran out during the end'} | ${1}    | ${true}   | ${false}
  ${'a deletion asked for during the end'}     | ${0}    | ${true}   | ${true}
`('$what decides: $decided', async ({ choice, forceQuit, decided }) => {
  const endInterruption = vi.fn(async () => {})
  answer.mockResolvedValue(choice)
  flags.forceQuit = forceQuit
  expect(await offerTaskRecovery(standIn({ endInterruption }), tasks)).toBe(decided)
  expect(endInterruption).toHaveBeenCalledTimes(decided ? 2 : 0)
})

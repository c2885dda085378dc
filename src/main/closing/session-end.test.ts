import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UnifiedQueueManager } from '../../modules/unified-queue-manager'
import { shellState } from '../../shell-state'
import type { PrintQueueHandler } from '../collaborators'
import { watchSessionEnd } from './session-end'

const did = vi.hoisted(() => [] as string[])
vi.mock('./exit-flag', async (original) => ({
  ...(await original<typeof import('./exit-flag')>()),
  writeExitFlag: (reason: string) => did.push(reason),
}))
vi.mock('../upkeep/watchdog', () => ({
  startWatchdog: () => did.push('watchdog starts'),
  stopWatchdog: () => did.push('watchdog ends'),
}))

vi.mock('../../quit', () => ({ saveOrders: async () => void did.push('saving begins') }))
vi.mock('../../modules/order/order-abandon', () => ({
  getOrderAbandon: () => ({ saveAtOnce: () => did.push('notices saved') }),
}))

beforeEach(() => {
  vi.useFakeTimers()
  did.length = 0
})
afterEach(() => {
  vi.useRealTimers()
  shellState.isUpdating = false
  shellState.unifiedQueueManager = null
  shellState.autoPrintQueueHandler = null
})

const saved = ['hand-overs stop', 'notices saved', 'tasks saved']
test.each([
  [false, ['saving begins', 'normal', 'watchdog ends', ...saved]],
  [true, ['saving begins', 'watchdog ends', ...saved]],
])('the end of the session is orderly; while updating: %s', (isUpdating, expected) => {
  shellState.isUpdating = isUpdating
  const stop = () => {
    did.push('hand-overs stop')
    return () => void did.push('hand-overs go on')
  }
  shellState.autoPrintQueueHandler = { _handOvers: { stop } } as PrintQueueHandler
  const store: Pick<UnifiedQueueManager, 'saveAtOnce'> = {
    saveAtOnce: () => void did.push('tasks saved'),
  }
  shellState.unifiedQueueManager = store as UnifiedQueueManager
  const window = new EventEmitter()
  watchSessionEnd(window as BrowserWindow)
  window.emit('query-session-end', {})
  window.emit('session-end', {})
  // Windows waits for nothing that comes later.
  expect(did).toEqual(expected)
  vi.advanceTimersByTime(60_000)
  expect(did.slice(-2)).toEqual(['hand-overs go on', 'watchdog starts'])
})

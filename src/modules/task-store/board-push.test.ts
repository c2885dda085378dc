import type { BrowserWindow } from 'electron'
import { afterEach, expect, test, vi } from 'vitest'
import { BoardPush } from './board-push'

afterEach(() => vi.useRealTimers())

test.each([
  ['', 0, 10],
  [', and less often when each push takes its time', 30, 3],
])('changes without a pause do not flood the page%s', (_, cost, pushes) => {
  vi.useFakeTimers()
  const send = vi.fn(() => void vi.advanceTimersByTime(cost))
  const alive = { isDestroyed: () => false }
  const push = new BoardPush({ getQueueData: vi.fn(), getRecords: vi.fn() })
  push.window = { ...alive, webContents: { ...alive, send } } as unknown as BrowserWindow
  for (let change = 0; change < 150; change++) {
    push.request('queue')
    vi.advanceTimersByTime(10)
  }
  expect(send).toHaveBeenCalledTimes(pushes)
})

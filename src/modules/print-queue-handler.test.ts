import type { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { AutoPrintQueueHandlerV2 } from './print-queue-handler'
import { silence } from './test-tools/silence'

function windowThat(isDestroyed: boolean, pageIsDestroyed: boolean, send = vi.fn()) {
  const webContents = { isDestroyed: () => pageIsDestroyed, send }
  return { isDestroyed: () => isDestroyed, webContents } as unknown as BrowserWindow
}

test('events reach the window of the moment, and a dead one disturbs nobody', () => {
  const logger = silence()
  const handler = new AutoPrintQueueHandlerV2()
  const tell = () => handler.notifyPickupCodeStatusChanged({ id: 'a', order_id: 1 }, 'printing')
  const send = vi.fn()
  const broken = vi.fn(() => {
    throw new Error('the page is gone')
  })
  const windows = [null, windowThat(true, false, send), windowThat(false, true, send)]
  for (const window of [...windows, windowThat(false, false, broken)]) {
    handler.mainWindow = window
    tell()
  }
  expect(send).not.toHaveBeenCalled()
  handler.mainWindow = windowThat(false, false, send)
  tell()
  expect(send.mock.calls).toEqual([
    [
      'print-pickup-code-status-changed',
      {
        task_id: 'a',
        order_id: 1,
        order_sn: undefined,
        status: 'printing',
        error_message: null,
        timestamp: expect.any(String),
      },
    ],
  ])
  expect(logger.error).not.toHaveBeenCalled()
})

test('the handler can list the jobs of a printer', async () => {
  const jobs = new AutoPrintQueueHandlerV2()._printersNativeModule
  expect(await jobs?.listActiveJobs('Front Desk Laser')).toEqual([])
})

import { afterEach, expect, test, vi } from 'vitest'
import { PrinterHealthChecker } from '.'

const DAY = 86_400_000

afterEach(() => {
  vi.useRealTimers()
})

test('a clock that is set back by a day does not keep the lists of printers for a day', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const checker = new PrinterHealthChecker()
  checker._terminalInfo = { terminal_id: '1', tenant_id: '1', store_id: '1' }
  const cloud = vi.spyOn(checker, '_withRetry').mockResolvedValue({ success: true, data: [] })
  const windows = vi.spyOn(checker, '_getSystemPrintersViaShell').mockResolvedValue([])
  vi.spyOn(checker, '_getShownPrinters').mockResolvedValue([])
  const look = async () => {
    await Promise.all([checker._fetchDbPrinters(), checker._getSystemPrintersViaHost()])
    return [cloud.mock.calls.length, windows.mock.calls.length]
  }
  // The cloud has a list for each of the two kinds.
  expect([await look(), await look()]).toEqual([
    [2, 1],
    [2, 1],
  ])
  vi.setSystemTime(Date.now() - DAY)
  expect(await look()).toEqual([4, 2])
})

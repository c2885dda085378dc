/*
 * Follows the answers of port probes through their cache: how long one holds, which one is never
 * reused, and when old ones are dropped. The clock stands still, so entries age only when a test
 * moves it. The cache taken here is the very Map that the probes fill, and it carries over from
 * test to test.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import type { InstalledPrinter } from '../../../sim/printers/fresh'
import { changeWindowsState } from '../../../sim/windows/state'
import { WindowsCommonUtils } from '.'
import { installPrinters, stopClock } from './test-tools'

const pc = thisPc()
const { testNetworkConnection, _testTcpPort, _networkProbeCache: cache } = WindowsCommonUtils
beforeAll(() => void stopClock())

test.each<[Partial<InstalledPrinter>, reason: string]>([
  [{ answers: 'no route' }, 'EHOSTUNREACH'],
  [{ answers: 'unknown name' }, 'ENOTFOUND'],
  [{ state: 'switched off' }, 'timeout'],
])('a port of a printer with %j is closed for half a minute', async (change, reason) => {
  // Each row leaves one entry behind, so the rows get ports 9000, 9001 and 9002, and none meets
  // another's kept answer.
  const port = 9000 + cache.size
  const printer = { name: 'Laser', port: `IP_10.0.0.5:${port}` }
  installPrinters({ ...printer, ...change })
  const asked = testNetworkConnection('10.0.0.5', port)
  // The probe has set its timer by now, before its first wait. Awaiting it without moving the
  // clock would hang.
  if (reason === 'timeout') vi.advanceTimersByTime(2000)
  const closed = { success: false, host: '10.0.0.5', port, open: false, reason }
  expect(await asked).toEqual(closed)

  installPrinters(printer)
  // At an age of 29,999 ms the closed answer still hides the open port; at 30,000 it has expired.
  vi.setSystemTime(Date.now() + 29_999)
  expect(await testNetworkConnection('10.0.0.5', port, 1)).toEqual(closed)
  vi.setSystemTime(Date.now() + 1)
  const open = { success: true, host: '10.0.0.5', port, open: true }
  expect(await testNetworkConnection('10.0.0.5', port)).toEqual(open)
  expect(await _testTcpPort('10.0.0.5', port)).toBe(true)
})

test('a port that refuses is asked again, since printers refuse while they print', async () => {
  const printer = { name: 'Laser', port: 'IP_10.0.0.5' }
  installPrinters({ ...printer, answers: 'refused' })
  const refused = { open: false, reason: 'ECONNREFUSED' }
  expect(await testNetworkConnection('10.0.0.5', 9100)).toMatchObject(refused)
  // No time has passed, so a kept refusal would still be fresh: only its reason makes the probe
  // connect again.
  installPrinters(printer)
  expect(await _testTcpPort('10.0.0.5', 9100)).toBe(true)
})

test('what is impossible is closed too, and old answers are thrown out when there are many', async () => {
  expect(await testNetworkConnection('10.0.0.5', 1e6)).toMatchObject({ success: false })
  changeWindowsState(pc.windows, 'printing-faults', () => ({ noNetwork: true }))
  cache.clear()
  const fillTo = async (size: number) => {
    while (cache.size < size) await testNetworkConnection('10.0.0.5', 1 + cache.size)
  }
  await fillTo(400)
  vi.setSystemTime(Date.now() + 30_000)
  await fillTo(501)
  // Ports 1 to 400 have expired and 401 to 501 are fresh. With 501 entries the limit of 500 is
  // passed, so this probe drops the 400 and adds itself: 101 + 1 = 102.
  await testNetworkConnection('10.0.0.5', 1000)
  expect(cache.size).toBe(102)
})

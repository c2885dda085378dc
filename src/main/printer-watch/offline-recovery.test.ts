import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { changePrinter, printerNow } from '../../../sim/printers'
import type { PrinterState } from '../../../sim/printers/fresh'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { changeWindowsState } from '../../../sim/windows/state'
import { resolveWatchHost } from './host-state'
import { followScenes, watchByHand } from './test-watch'

const pc = thisPc()
const LASER = 'Front Desk Laser'
const SHARED = '\\\\COUNTER-PC\\Front Desk Laser'

let scenes: ReturnType<typeof followScenes>
let { watch, say, report } = watchByHand()

beforeAll(() => {
  answerInProcess()
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterAll(() => void vi.useRealTimers())
beforeEach(() => {
  scenes = followScenes()
  ;({ watch, say, report } = watchByHand())
})

/** Time goes on, the helper reports the printer as the spooler sees it, and the client compares. */
async function later(seconds: number, name: string, state?: PrinterState) {
  if (state) changePrinter(pc, name, { state })
  vi.setSystemTime(Date.now() + seconds * 1000)
  const { host, helperSays } = printerNow(pc, name)
  const reachable = helperSays.errorType !== 'host_unreachable'
  if (host) say({ type: 'probe_result', host, reachable })
  report(name, helperSays)
  await watch._recoverOffline()
  const { state: known, source } = watch.getPrinterState(name) ?? {}
  return [known, source]
}

test('a printer taken back online prints within seconds, not after the four minutes of the spooler', async () => {
  const told: unknown[] = []
  watch.on('printer_status', (status) => told.push(status))
  expect(await later(5, LASER, 'set offline')).toEqual(['offline', 'watch_pool'])
  expect(await later(2, LASER, 'ready')).toEqual(['offline', 'watch_pool'])
  expect(await later(2, LASER)).toEqual(['normal', 'wmi_recover'])
  expect(told.at(-1)).toEqual({ name: LASER, state: 'normal', source: 'wmi_recover' })
  expect(await later(30, LASER)).toEqual(['normal', 'wmi_recover'])
  expect(await later(30, LASER)).toEqual(['normal', 'wmi_recover'])
  expect(told.at(-1)).toMatchObject({ state: 'normal', updatedAt: Date.now() })
  expect(await later(200, LASER)).toEqual(['normal', 'watch_pool'])
  expect(scenes.take()).toEqual([
    { scene: 'wmi_recover', printer: LASER },
    {
      scene: 'wmi_override_suppressed',
      printer: LASER,
      watch_state: 'offline',
      status_bits: 0,
    },
    {
      scene: 'wmi_override_released',
      printer: LASER,
      reason: 'watch_normal',
      duration_ms: 260_000,
    },
  ])
})

test('while the spooler lags, the setting and the sharing PC still count', async () => {
  await later(5, SHARED, 'set offline')
  expect(await later(5, SHARED, 'ready')).toEqual(['normal', 'wmi_recover'])

  // Its host is found to be away before the helper tells so of the printer.
  say({ type: 'probe_result', host: 'COUNTER-PC', reachable: false })
  await watch._recoverOffline()
  expect(watch.getPrinterState(SHARED)).toMatchObject({
    ...{ state: 'offline', errorType: 'host_unreachable', source: 'wmi_recover_suspended' },
  })
  expect(await later(1, SHARED)).toEqual(['normal', 'wmi_recover'])
  expect(await later(5, SHARED, 'set offline')).toEqual(['offline', 'wmi_recover_reverted'])
  expect(watch.getPrinterState(SHARED)).toMatchObject({ errorType: 'offline' })
  expect(scenes.take()).toEqual([
    { scene: 'wmi_recover', printer: SHARED },
    { scene: 'wmi_recover_suspended', printer: SHARED, host: 'COUNTER-PC' },
    expect.objectContaining({ scene: 'wmi_override_suppressed' }),
    { scene: 'wmi_recover', printer: SHARED, reason: 'host_recovered' },
    expect.objectContaining({ reason: 'work_offline_again' }),
    { scene: 'wmi_recover_reverted', printer: SHARED, reason: 'work_offline_again' },
  ])
})

test.each([
  [{ state: 'error', errorType: 'hardware_error' }, 'error/hardware_error'],
  [{ state: 'offline', errorType: 'offline' }, 'offline/offline'],
  [{ state: 'normal' }, 'watch_normal'],
] as const)('other news end it: %j', async (news, reason) => {
  await later(5, LASER, 'set offline')
  await later(5, LASER, 'ready')
  report(LASER, news)
  expect(scenes.take().at(-1)).toMatchObject({ scene: 'wmi_override_released', reason })
  expect(watch.getPrinterState(LASER)).toMatchObject({ ...news, source: 'watch_pool' })
})

test('a printer that Windows no longer knows loses it at the third look', async () => {
  await later(5, LASER, 'set offline')
  await later(5, LASER, 'ready')
  changePrinter(pc, LASER, { state: 'uninstalled' })
  // A similar name would be taken for it.
  changeWindowsState(pc.windows, 'printers', (printers) =>
    printers.filter(({ name }) => !name.includes('Laser')),
  )
  scenes.take()
  for (let look = 1; look <= 3; look++) {
    expect(scenes.take()).toEqual([])
    await watch._recoverOffline()
  }
  expect(scenes.take()).toMatchObject([{ scene: 'wmi_override_released', reason: 'not_found' }])
})

test.each`
  port                   | server            | printer             | host
  ${'\\\\SHOP\\laser'}   | ${'\\\\OTHER'}    | ${''}               | ${'SHOP'}
  ${'IP_192.168.1.50_2'} | ${'\\\\OTHER'}    | ${''}               | ${'192.168.1.50'}
  ${'USB001'}            | ${'\\\\SHOP-PC/'} | ${'\\\\OTHER\\one'} | ${'SHOP-PC'}
  ${'USB001'}            | ${''}             | ${'\\\\SHOP\\one'}  | ${'SHOP'}
  ${'USB001'}            | ${''}             | ${'HP 1020'}        | ${''}
`('the host behind $port, $server, $printer: $host', ({ port, server, printer, host }) => {
  expect(resolveWatchHost(port, server, printer)).toBe(host)
})

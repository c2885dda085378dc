import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followScenes, watchByHand } from './test-watch'

const LASER = 'Front Desk Laser'
let scenes: ReturnType<typeof followScenes>
let { watch, sent, say, report } = watchByHand()

beforeEach(() => {
  vi.useFakeTimers({ now: 1_700_000_000_000 })
  scenes = followScenes()
  ;({ watch, sent, say, report } = watchByHand())
})
afterEach(() => {
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test('what the helper says is taken as far as it makes sense, and no line costs the next', () => {
  const heard: unknown[] = []
  for (const event of ['printer_status', 'device_removed', 'snapshot', 'probe_result'] as const) {
    watch.on(event, (...args: unknown[]) => heard.push([event, ...args]))
  }
  watch.once('printer_status', () => {
    throw new Error('a broken listener')
  })
  const nonsense = `${'无'.repeat(300)}`
  for (const line of ['[1]', '7', 'null', '{"name":"x"}', '{"type":"other"}', nonsense]) {
    watch._takeLine(line)
  }
  say({ type: 'printer_status' })
  say({ type: 'printer_status', printer: { state: 'normal' } })
  say({ type: 'heartbeat', printer: { name: 'never reported' } })
  expect([heard, watch.printerStates.size]).toEqual([[], 0])
  expect(scenes.take()).toEqual([{ scene: 'event_parse_failed', line: '无'.repeat(200) }])

  report(LASER, { jobs: 2 })
  say({ type: 'device_removed', deviceId: 'USB\\1' })
  say({ type: 'snapshot', printers: [{ name: 'B', state: 'error' }, 'nonsense', null] })
  say({ type: 'probe_result', host: 'COUNTER-PC', reachable: true })
  const entry = {
    ...{ state: 'normal', errorType: '', errorDetail: '', offlineKind: '', jobs: 2 },
    ...{ statusBits: 0, attributes: 0, portName: '', serverName: '' },
    ...{ source: 'watch_pool', updatedAt: Date.now() },
  }
  const host = { reachable: true, ports: [], updatedAt: Date.now() }
  expect(heard).toEqual([
    ['printer_status', { name: LASER, ...entry }],
    ['device_removed', 'USB\\1'],
    ['snapshot', [{ name: 'B', state: 'error' }]],
    ['probe_result', { host: 'COUNTER-PC', ...host }],
  ])
  expect(watch.getPrinterState(LASER)).toEqual({ ...entry, stale: false })
  expect(watch.getPrinterState(` ${LASER}`)).toBeNull()
  expect(watch.getPrinterState('B')).toMatchObject({ state: 'error', jobs: 0 })
  expect(watch.getHostProbe('COUNTER-PC')).toEqual({ ...host, stale: false })
})

test('a state grows stale after half an hour without a word', () => {
  report(LASER)
  vi.advanceTimersByTime(20 * 60_000)
  say({ type: 'heartbeat', printer: { name: LASER } })
  vi.advanceTimersByTime(30 * 60_000)
  expect(watch.getPrinterState(LASER)).toMatchObject({ stale: false })
  vi.advanceTimersByTime(1)
  expect(watch.getPrinterState(LASER)).toMatchObject({ stale: true })
  // The clock is set back: nobody knows any more how old the state is.
  report(LASER)
  vi.setSystemTime(Date.now() - 1)
  expect(watch.getPrinterState(LASER)).toMatchObject({ stale: true })
})

test('readers wait half a second at most for the first state, also of a printer already asked for', async () => {
  const answers: unknown[] = []
  const ask = (reader: string, ...names: string[]) =>
    void watch.ensureWatch(names).then((isNew) => answers.push([reader, isNew]))
  ask('first', ` ${LASER} `, '')
  ask('second', LASER)
  ask('third', LASER, 'B')
  expect(sent).toEqual([
    { cmd: 'watch', printers: [LASER] },
    { cmd: 'watch', printers: [LASER, 'B'] },
  ])
  await vi.advanceTimersByTimeAsync(499)
  expect(answers).toEqual([])
  report(LASER)
  await vi.advanceTimersByTimeAsync(0)
  expect(answers).toEqual([
    ['first', true],
    ['second', false],
  ])
  await vi.advanceTimersByTimeAsync(1)
  expect(answers).toHaveLength(3)
  expect(await watch.ensureWatch([LASER])).toBe(false)
  expect([sent.length, watch.listenerCount('printer_status')]).toEqual([2, 0])
})

test('a state older than a second is looked at again before it is read', async () => {
  report(LASER)
  vi.advanceTimersByTime(1000)
  expect(await watch.getFreshPrinterState(LASER)).toMatchObject({ state: 'normal' })
  expect(sent).toEqual([])
  vi.advanceTimersByTime(1)
  const reading = watch.getFreshPrinterState(LASER)
  expect(sent).toEqual([{ cmd: 'probe', printer: LASER }])
  report(LASER, { state: 'error' })
  expect(await reading).toMatchObject({ state: 'error' })

  vi.advanceTimersByTime(1001)
  const unanswered = watch.getFreshPrinterState(LASER)
  await vi.advanceTimersByTimeAsync(500)
  expect(await unanswered).toMatchObject({ state: 'error' })
})

test('without a helper, or under the other source, everybody is answered at once', async () => {
  report(LASER)
  vi.spyOn(watch, 'isWatchSourceEnabled').mockReturnValueOnce(false)
  expect(await watch.ensureWatch(['B'])).toBe(false)
  watch.proc = null
  vi.advanceTimersByTime(5000)
  expect(await watch.ensureWatch(['B'])).toBe(false)
  expect(await watch.getFreshPrinterState(LASER)).toMatchObject({ state: 'normal' })
  expect(await watch.getFreshPrinterState('B')).toBeNull()
  expect([...watch._watchSet]).toEqual([LASER])
  await expect(watch.snapshot()).rejects.toThrow('printer-watch 未运行')
})

test('a snapshot is the next one that comes, or none', async () => {
  const printers = [{ name: LASER, state: 'normal' }]
  const answered = watch.snapshot()
  say({ type: 'snapshot', printers })
  expect(await answered).toEqual(printers)
  const late = expect(watch.snapshot()).rejects.toThrow('snapshot 超时')
  await vi.advanceTimersByTimeAsync(5000)
  await late
})

test('decisions without the pool are told once a minute for each printer and reason', () => {
  const tell = (...reasons: string[]) => {
    for (const reason of reasons) watch.recordFallback(LASER, reason)
    return scenes.take().map(({ reason }) => reason)
  }
  expect(tell('stale', 'stale', 'no_pool')).toEqual(['stale', 'no_pool'])
  vi.advanceTimersByTime(59_999)
  expect(tell('stale')).toEqual([])
  vi.advanceTimersByTime(1)
  expect(tell('stale')).toEqual(['stale'])
})

import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getLocalLogger, LOG_ACTIONS, LocalLogger } from './local-logger'
import { logError, logInfo } from './log-helpers'

const logs = path.join(app.getPath('userData'), 'logs')
const MiB = 1024 * 1024

let logger: LocalLogger

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  vi.setSystemTime('2025-12-31T10:00:00.123+08:00')
  fs.rmSync(logs, { recursive: true, force: true })
  logger = new LocalLogger()
})
afterEach(() => {
  logger.stopCleanupTimer()
  vi.useRealTimers()
})

const append = vi.spyOn(fs.promises, 'appendFile')

async function linesOf(day: string): Promise<string[]> {
  await Promise.all([logger.flush(), getLocalLogger().flush()])
  const text = fs.readFileSync(path.join(logs, `${day}.log`), 'utf8')
  expect(text).toMatch(/^\n.*\n$/s)
  return text.slice(1, -1).split('\n')
}

const dayFile = (name: string, content: string | object[] = '') =>
  fs.writeFileSync(
    path.join(logs, name),
    typeof content === 'string'
      ? content
      : content.map((entry) => `${JSON.stringify(entry)}\n`).join(''),
  )

test('an entry is one line of JSON under the local day, with local time', async () => {
  logger.info(LOG_ACTIONS.APP_STARTED)
  logger.setIdentity('T', 'D')
  logger.warn('a', { detail: '打印\n', none: undefined, level: 'own' })
  vi.setSystemTime('2026-01-01T00:00:00.000+08:00')
  logger.error('b')
  expect(await linesOf('2025-12-31')).toEqual([
    '{"ts":"2025-12-31T10:00:00.123Z","terminal_id":"","device_id":"","level":"info","action":"app_started"}',
    '{"ts":"2025-12-31T10:00:00.123Z","terminal_id":"T","device_id":"D","level":"own","action":"a","detail":"打印\\n"}',
  ])
  expect(await linesOf('2026-01-01')).toEqual([expect.stringContaining('T00:00:00.000Z')])
})

test('a burst arrives whole, in order and in a few writes', async () => {
  append.mockClear()
  for (let number = 0; number < 10_000; number++) logger.info('burst', { number })
  const lines = await linesOf('2025-12-31')
  expect(lines.map((line) => JSON.parse(line).number)).toEqual([...lines.keys()])
  expect(append.mock.calls.length).toBeLessThan(5)
})

test('what cannot be written is told on the console, and later entries are written', async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {})
  const cycle: Record<string, unknown> = {}
  cycle.cycle = cycle
  logger.info('a', cycle)
  expect(complaints).toHaveBeenCalledOnce()

  vi.useFakeTimers({ now: Date.now(), toFake: ['Date', 'setTimeout'] })
  const refused = () => Promise.reject(new Error('no space'))
  append.mockImplementationOnce(refused).mockImplementationOnce(refused)
  logger.info('b')
  await vi.advanceTimersToNextTimerAsync()
  await logger.flush()
  expect(complaints).toHaveBeenCalledTimes(2)
  logger.info('c')
  expect(await linesOf('2025-12-31')).toEqual([expect.stringContaining('"action":"c"')])
  complaints.mockRestore()
})

test('neither half a line nor a refused write nor a deleted folder costs an entry', async () => {
  dayFile('2025-12-31.log', '{"ts":"2025-12-31T09')
  logger.info('a')
  await logger.flush()
  const actions = async () => (await logger.query()).items.map(({ action }) => action)
  expect(await actions()).toEqual(['a'])

  vi.useFakeTimers({ now: Date.now() + 1, toFake: ['Date', 'setTimeout'] })
  append.mockImplementationOnce(async (file) => {
    fs.appendFileSync(String(file), '{"half of it')
    throw new Error('in use')
  })
  logger.info('b')
  await vi.advanceTimersToNextTimerAsync()
  await logger.flush()
  expect(await actions()).toEqual(['b', 'a'])

  vi.useRealTimers()
  fs.rmSync(logs, { recursive: true })
  logger.info('c')
  await logger.flush()
  expect(await actions()).toEqual(['c'])
})

test('a search gives the newest first, one page at a time', async () => {
  const at = (ts: string, level = 'info', more = {}) => ({ ts, level, action: 'x', ...more })
  dayFile('2025-12-23.log', [at('2025-12-23T12:00:00.000Z')])
  dayFile('2025-12-24.log', [at('2025-12-24T12:00:00.000Z', 'error', { detail: 'Paper' })])
  const broken = '{"ts":"2025-12-31T09\n  \nnull\n'
  const today = [at('2025-12-31T08:00:00.000Z', 'warn'), at('2025-12-31T09:00:00.000Z')]
  dayFile('2025-12-31.log', `${broken}${today.map((entry) => JSON.stringify(entry)).join('\n')}`)

  vi.setSystemTime('2025-12-31T07:00:00+08:00')
  const times = async (query: Parameters<LocalLogger['query']>[0]) =>
    (await logger.query(query)).items.map(({ ts }) => ts.slice(8, 13))
  expect(await times({})).toEqual(['31T09', '31T08', '24T12'])
  expect(await logger.query({ page: 2, pageSize: 2 })).toMatchObject({
    total: 3,
    page: 2,
    pageSize: 2,
    items: [{ ts: '2025-12-24T12:00:00.000Z' }],
  })
  expect(await logger.query({ page: 9 })).toMatchObject({ total: 3, items: [] })
  expect(await times({ level: 'warn' })).toEqual(['31T08'])
  expect(await times({ level: 'WARN' })).toEqual([])
  expect(await times({ keyword: 'pApEr' })).toEqual(['24T12'])
  expect(await times({ startDate: '2025-12-24', endDate: '2025-12-24' })).toEqual(['24T12'])
  expect(
    await times({ startDate: '2025-12-23T15:59:59Z', endDate: '2025-12-23T16:00:00Z' }),
  ).toEqual(['24T12', '23T12'])
  expect(await times({ startDate: '2025-12-31', endDate: '2025-12-24' })).toEqual([])
  expect(await times({ startDate: 'soon', endDate: '' })).toEqual(['31T09', '31T08', '24T12'])
})

test('a search lets the program work in between, and reads every character right', async () => {
  const ts = '2025-12-31T08:00:00.000Z'
  const entries = Array.from({ length: 10_000 }, (_, number) => ({
    ts,
    number,
    text: '打印机打印',
  }))
  dayFile('2025-12-31.log', entries)
  let turns = 0
  const turn = () => {
    turns++
    next = setImmediate(turn)
  }
  let next = setImmediate(turn)
  const found = await logger.query({ keyword: '打印机打印', page: 2500, pageSize: 2 })
  clearImmediate(next)
  expect(found.total).toBe(10_000)
  expect(found.items.map(({ number }) => number)).toEqual([4998, 4999])
  expect(turns).toBeGreaterThan(3)
})

test('a search covers 31 days at most, the last of its range', async () => {
  for (const day of ['2025-11-30', '2025-12-01', '2025-12-31'])
    dayFile(`${day}.log`, [{ ts: `${day}T00:00:00.000Z` }])
  const found = await logger.query({ startDate: '2025-11-01', endDate: '2025-12-31' })
  expect(found.items.map(({ ts }) => ts.slice(0, 10))).toEqual(['2025-12-31', '2025-12-01'])
})

test('day files go by age at the start and every 24 hours', () => {
  for (const name of ['2025-11-30.log', '2025-12-01.log', '2025-12-02.log', 'notes.log', 'x.jsonl'])
    dayFile(name)
  vi.setSystemTime('2025-12-31T07:00:00+08:00')
  logger.startupClean(30)
  expect(fs.readdirSync(logs)).toEqual([
    ...['2025-12-01.log', '2025-12-02.log', 'notes.log', 'x.jsonl'],
  ])
  logger.updateCleanupDays(400)
  logger.updateCleanupDays(0)
  expect(vi.getTimerCount()).toBe(1)
  vi.advanceTimersByTime(24 * 60 * 60 * 1000)
  expect(fs.readdirSync(logs)).toEqual(['2025-12-02.log', 'notes.log', 'x.jsonl'])
  logger.stopCleanupTimer()
  expect(vi.getTimerCount()).toBe(0)
})

test('a log that has grown too big loses its oldest days; other files stay', () => {
  const grow = (name: string, size: number) => {
    dayFile(name)
    fs.truncateSync(path.join(logs, name), size)
  }
  for (const day of [28, 29, 30, 31]) grow(`2025-12-${day}.log`, 10 * MiB)
  grow('file-cleanup-2025-12-01.jsonl', 10 * MiB)
  logger.startupClean()
  expect([logger.getDiskUsage(), fs.readdirSync(logs)]).toEqual([
    50 * MiB,
    expect.objectContaining({ length: 5 }),
  ])
  grow('2025-12-27.log', 1)
  logger.startupClean()
  expect(fs.readdirSync(logs)).toEqual([
    ...['2025-12-29.log', '2025-12-30.log', '2025-12-31.log', 'file-cleanup-2025-12-01.jsonl'],
  ])
})

test('without a folder the log does nothing and still answers', async () => {
  const console_ = [vi.spyOn(console, 'error'), vi.spyOn(console, 'warn')]
  for (const spy of console_) spy.mockImplementation(() => {})
  fs.rmSync(logs, { recursive: true })
  fs.writeFileSync(logs, '')
  const idle = new LocalLogger()
  idle.info('a')
  idle.startupClean()
  idle.stopCleanupTimer()
  expect([idle.getDiskUsage(), await idle.query({ page: 3, pageSize: 5 })]).toEqual([
    0,
    { total: 0, page: 1, pageSize: 5, items: [] },
  ])
  for (const spy of console_) spy.mockRestore()
})

test('the helpers join the texts of all values into one message', async () => {
  const cycle: Record<string, unknown> = { name: 'c' }
  cycle.self = cycle
  logError(LOG_ACTIONS.RETRY_ERROR, 'no paper', undefined, new Error('jam'), new TypeError(), '')
  logError(LOG_ACTIONS.RETRY_ERROR, 7, { a: [1] }, false, cycle, Object.create(null), 1n)
  logInfo(LOG_ACTIONS.RETRY_ERROR)
  const messages = (await linesOf('2025-12-31')).map((line) => JSON.parse(line).message)
  expect(messages).toEqual([
    'no paper jam TypeError',
    expect.stringMatching(/^7 \{"a":\[1\]\} false .*name: 'c'.* \{\} 1n$/),
    '',
  ])
})

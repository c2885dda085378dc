import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '../../../sim/cloud'
import { silence } from '../test-tools/silence'
import { disk, newChecker } from './test-tools'

const NOW = Date.parse('2026-03-01T08:00:00.000Z')
const ago = (minutes: number) => new Date(NOW - minutes * 60_000).toISOString()
let cloud: Cloud

beforeAll(async () => {
  cloud = await startCloud()
})
afterAll(() => cloud.stop())
beforeEach(() => {
  silence()
  disk.clear()
  vi.useFakeTimers({ now: NOW, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
})
afterEach(() => vi.useRealTimers())

const pending = (more: object = {}) => ({
  fromVersion: '1.5.6',
  toVersion: '1.6.0',
  updateType: 'cold',
  startedAt: ago(20),
  savedAt: ago(10),
  ...more,
})
/** The receipts that the platform has got since the last question. */
let seen = 0
function receipts() {
  const calls = cloud.requests.filter(({ path }) => path === '/api/platform/update/report')
  const news = calls
    .slice(seen)
    .map(({ body }) =>
      [body?.status, body?.from_version, body?.to_version, body?.error_message].join(' ').trim(),
    )
  seen = calls.length
  return news
}

test.each<[string, string, unknown, string[], boolean]>([
  ['the target', '1.6.0', pending(), ['1 1.5.6 1.6.0'], false],
  ['a later version', '1.7.0', pending(), ['1 1.5.6 1.6.0'], false],
  ['the old version', '1.5.6', pending(), ['2 1.5.6 1.6.0 安装后版本未变化'], false],
  ['the old version, just now', '1.5.6', pending({ savedAt: ago(2) }), [], true],
  ['a third version', '1.5.7', pending(), [], false],
  ['any, without a target', '1.6.0', pending({ toVersion: '' }), [], false],
  ['any, with a damaged note', '1.6.0', '{"fro', ['1 1.5.5 1.6.0'], false],
])('after an update runs %s', async (_what, currentVersion, note, expected, isKept) => {
  disk.write('update-pending-report', note)
  disk.write('update-rollback', { version: '1.5.5', timestamp: ago(30) })
  const { checker } = newChecker(cloud, { currentVersion })
  await Promise.all([checker.reportPendingUpdateOutcome(), checker.reportPendingUpdateOutcome()])
  expect([receipts(), disk.has('update-pending-report')]).toEqual([expected, isKept])
  if (isKept) return
  // Nor is anything told at the next start.
  await newChecker(cloud, { currentVersion }).checker.reportPendingUpdateOutcome()
  expect(receipts()).toEqual([])
})

test.each([
  ['', ago(2), 3],
  [', with the clock set back', ago(-60), 5],
])(
  'a verdict that is open at the start is taken in the same run%s',
  async (_, savedAt, minutes) => {
    disk.write('update-pending-report', pending({ savedAt }))
    const { checker } = newChecker(cloud)
    await checker.reportPendingUpdateOutcome()
    expect(receipts()).toEqual([])
    vi.advanceTimersByTime(minutes * 60_000)
    await checker.reportPendingUpdateOutcome()
    expect(receipts()).toEqual(['2 1.5.6 1.6.0 安装后版本未变化'])
  },
)

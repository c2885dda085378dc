import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '../../../sim/cloud'
import { silence } from '../test-tools/silence'
import { newChecker } from './test-tools'

const REPORT = '/api/platform/update/report'
let cloud: Cloud
beforeEach(async () => {
  silence()
  cloud = await startCloud()
})
afterEach(async () => {
  vi.restoreAllMocks()
  vi.useRealTimers()
  await cloud.stop()
})

test('receipts say whose update began, ended or failed', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-03-01T08:00:00Z') })
  const { checker } = newChecker(cloud)
  checker.setTerminalId('12a')
  await checker._report('1.5.6', '1.6.0', 'cold', 0)
  checker._updateStartedAt = '2027-03-01T07:00:00.000Z'
  await checker._report('1.5.6', '1.6.0', 'cold', 1)
  await checker._report('1.5.6', '1.6.0', 'cold', 2, '失败', '2027-03-01T06:00:00.000Z')

  const receipt = {
    device_unique_id: 'd'.repeat(64),
    terminal_id: 12,
    from_version: '1.5.6',
    to_version: '1.6.0',
    update_type: 'cold',
    status: 0,
    error_message: '',
    started_at: '2027-03-01T08:00:00.000Z',
  }
  const started_at = '2027-03-01T07:00:00.000Z'
  const completed_at = '2027-03-01T08:00:00.000Z'
  const failed = { status: 2, error_message: '失败', started_at: '2027-03-01T06:00:00.000Z' }
  expect(cloud.requests.map(({ body }) => JSON.stringify(body))).toEqual(
    [
      receipt,
      { ...receipt, status: 1, started_at, completed_at },
      { ...receipt, ...failed, completed_at },
    ].map((body) => JSON.stringify(body)),
  )
  expect(cloud.notes).toEqual([])
})

test.each([
  [undefined, null],
  ['abc', null],
  ['0', null],
  [' 7', 7],
])('the terminal id %j is sent as %j', async (id, sent) => {
  const { checker } = newChecker(cloud)
  if (id !== undefined) checker.setTerminalId(id)
  await checker._report('1.5.6', '1.6.0', 'cold', 0)
  expect(cloud.requests.at(-1)?.body).toMatchObject({ terminal_id: sent })
})

test('a receipt that is refused, lost or never answered does not hold up the update', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { checker } = newChecker(cloud)
  const post = () => checker._post(`${cloud.url}${REPORT}`, '{}')
  cloud.answer(REPORT, { status: 302, body: 'moved' })
  expect(await post()).toBe('moved')
  cloud.answer(REPORT, { status: 503, body: 'x'.repeat(300) })
  await expect(post()).rejects.toThrow(new Error(`HTTP 503: ${'x'.repeat(200)}`))
  await checker._report('1.5.6', '1.6.0', 'cold', 0)
  await newChecker({ url: 'http://127.0.0.1:1' }).checker._report('1.5.6', '1.6.0', 'cold', 0)

  cloud.answer(REPORT, { hang: true })
  const report = checker._report('1.5.6', '1.6.0', 'cold', 2, 'unheard')
  await cloud.awaitRequest(REPORT, ({ body }) => body.error_message === 'unheard')
  await vi.advanceTimersByTimeAsync(10_000)
  await report
})

import { beforeEach, expect, test } from 'vitest'
import { saveSwitchSetting } from '../settings/program/save-switch-setting'
import { setUpPage } from '../test-tools/test-page'
import { flushSwitchRetryQueue, queueSwitchRetry, type SwitchRetryEntry } from './switch-retry'

const SAVE = '/print/file-config/save-switch-config'
const deviceUniqueId = 'this PC'

let page: Awaited<ReturnType<typeof setUpPage>>
const sent = () =>
  page.cloud.bodiesOf(SAVE).map(({ device_unique_id, ...change }) => JSON.stringify(change))

beforeEach(async () => {
  page = await setUpPage()
})

test('refused changes are sent again, the newest first, until the cloud takes them', async () => {
  const changes: [SwitchRetryEntry['key'], boolean][] = [
    ['is_dark', false],
    ['is_voice', true],
    ['auto_start', true],
    ['is_dark', true],
  ]
  for (const [key, value] of changes) queueSwitchRetry({ key, value, deviceUniqueId })
  page.cloud.replies[SAVE] = (body) => ({ success: !('is_voice' in body) })
  await Promise.all([flushSwitchRetryQueue(), flushSwitchRetryQueue()])
  const all = ['{"auto_start":true}', '{"is_voice":true}', '{"is_dark":true}']
  expect(sent()).toEqual(all)

  delete page.cloud.replies[SAVE]
  await flushSwitchRetryQueue()
  await flushSwitchRetryQueue()
  expect(sent()).toEqual([...all, '{"is_voice":true}'])
})

test('an older change that is still on its way cannot replace the operator’s newest', async () => {
  let answerOlder = () => {}
  const older = new Promise<void>((resolve) => {
    answerOlder = resolve
  })
  const { fetch } = page.cloud
  const slowFetch: typeof fetch = async (...request) => {
    const answer = await fetch(...request)
    if (sent().length === 1) await older
    return answer
  }
  Object.assign(globalThis, { fetch: slowFetch })
  queueSwitchRetry({ key: 'is_voice', value: true, deviceUniqueId })
  const flushed = flushSwitchRetryQueue()
  const saved = saveSwitchSetting({ key: 'is_voice', value: false, deviceUniqueId }, true)
  await expect.poll(() => page.main.sentTo('update-app-config')).toEqual([[{ is_voice: false }]])
  expect(sent()).toEqual(['{"is_voice":true}'])
  answerOlder()
  await Promise.all([flushed, saved])
  expect(sent()).toEqual(['{"is_voice":true}', '{"is_voice":false}'])
})

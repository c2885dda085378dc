/*
 * Sends settings through the registered request and records what reaches the retry handler, both
 * while one is running and while there is none.
 */
import { expect, test, vi } from 'vitest'
import { register } from './system'
import { ask, context, running } from './test-page'

vi.mock('../../business-modules', () => ({}))

test('failed tasks are retried by changed hours at once, and no longer once they are off', async () => {
  register(context)
  const calls: unknown[] = []
  running.handler = {
    enableFailedRetry: (hours: number) => calls.push(hours),
    pauseFailedRetry: () => calls.push('off'),
  }
  context.appConfig.auto_retry_failed = 2
  // Starting from 2, the first entry changes nothing, '0.5' becomes 0.5, null becomes 0 once more,
  // and 'often' becomes NaN, which pauses as 0 does.
  for (const hours of [2, '0.5', 0.5, 0, null, 12, 'often']) {
    await ask('update-app-config', { auto_retry_failed: hours })
  }
  await ask('update-app-config', { is_voice: true })
  expect(calls).toEqual([0.5, 'off', 12, 'off'])

  running.handler = null
  expect(await ask('update-app-config', { auto_retry_failed: 3 })).toMatchObject({ success: true })
  expect(context.appConfig.auto_retry_failed).toBe(3)
})

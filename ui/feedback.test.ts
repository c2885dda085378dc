import { beforeEach, expect, test, vi } from 'vitest'
import { confirmed } from './feedback'
import { setUpPage } from './test-tools/test-page'

beforeEach(setUpPage)

test('the Enter key that brought a question does not answer it', async () => {
  vi.useFakeTimers()
  const answered = vi.fn()
  void confirmed({ title: 'A', text: 'B' }).then(answered)
  await vi.advanceTimersByTimeAsync(100)
  const press = async (repeat: boolean) => {
    const key = new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', bubbles: true, repeat })
    document.querySelector('.el-message-box .el-button--primary')?.dispatchEvent(key)
    await vi.advanceTimersByTimeAsync(1000)
  }
  await press(false)
  await press(true)
  expect(answered).not.toHaveBeenCalled()
  await press(false)
  expect(answered).toHaveBeenCalledWith(true)
  vi.useRealTimers()
})

test('a question that goes with its page means no, or whoever asked would wait for ever', async () => {
  const answer = confirmed({ title: 'A', text: 'B' })
  await vi.waitUntil(() => document.querySelector('.el-message-box'), { timeout: 60_000 })
  // As when the cloud ends the login.
  window.dispatchEvent(new Event('hashchange'))
  expect(await answer).toBe(false)
})

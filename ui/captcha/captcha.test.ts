import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { toast } from '../feedback'
import { t } from '../i18n'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useCodeRequest } from './code-request'
import { useCaptchaSelection } from './useCaptchaSelection'

const passed = vi.fn()
const warning = vi.spyOn(toast, 'warning').mockImplementation(() => {})
const success = vi.spyOn(toast, 'success').mockImplementation(() => {})
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

let leave = () => {}
function shown<Result>(setup: () => Result) {
  const component = inComponent(setup)
  leave = component.leave
  return component.result
}
/** Of a captcha whose icons lie at 1, 4 and 8. */
const pick = (...cells: number[]) => {
  const selection = shown(() => useCaptchaSelection(ref([4, 8, 1]), passed))
  cells.forEach(selection.handleItemClick)
  return selection
}

beforeEach(async () => {
  await setUpPage()
  vi.useFakeTimers()
  vi.clearAllMocks()
})
afterEach(() => {
  leave()
  vi.useRealTimers()
})

test('the three icons pass in any order, and go out in the order of the clicks', async () => {
  const { verifying, handleItemClick, handleVerify } = pick(8, 1, 4)
  handleVerify()
  await pass(500 + 1199)
  expect(verifying.value).toBe(true)
  handleItemClick(8)
  expect(passed).not.toHaveBeenCalled()
  await pass(1000)
  expect(passed.mock.calls).toEqual([[[8, 1, 4]]])
})

test('wrong icons are marked, then the same captcha is open again', async () => {
  const selection = pick(8, 0, 4)
  await pass(300 + 500)
  const { wrongIndices, correctIndices, showResult, resultClass, selectedIndices } = selection
  expect([wrongIndices.value, correctIndices.value]).toEqual([[0], [4, 8, 1]])
  expect([showResult.value, resultClass.value]).toEqual([true, 'error'])
  await pass(1500)
  expect([showResult.value, selectedIndices.value]).toEqual([false, []])
  ;[1, 4, 8].forEach(selection.handleItemClick)
  await pass(2000)
  expect(passed).toHaveBeenCalledOnce()
})

test('a pick can be taken back until the check begins, a fourth is refused', async () => {
  const { handleItemClick, selectedIndices, shakingIndex, verifying } = pick(8, 1, 4)
  handleItemClick(0)
  expect([shakingIndex.value, selectedIndices.value]).toEqual([0, [8, 1, 4]])
  handleItemClick(1)
  expect(selectedIndices.value).toEqual([8, 4])
  await pass(2000)
  expect(warning.mock.calls).toEqual([[t('captcha.completeSelection')]])
  expect([verifying.value, shakingIndex.value]).toEqual([false, -1])
})

test('a captcha that is left while it passes sends no code', async () => {
  pick(1, 4, 8)
  await pass(1900)
  leave()
  await pass(5000)
  expect(passed).not.toHaveBeenCalled()
})

test('after a code the next one waits a minute, after a refusal it does not', async () => {
  const send = vi.fn(async () => {})
  const onFailed = vi.fn()
  const request = shown(() => useCodeRequest({ send, onFailed }))
  send.mockRejectedValueOnce(new Error('no'))
  await request.handleCaptchaSuccess('id', [1, 2, 3])
  expect(onFailed).toHaveBeenCalledOnce()
  request.ask()
  expect(request).toMatchObject({ captchaVisible: true, countdown: 0 })

  await request.handleCaptchaSuccess('id', [1, 2, 3])
  expect(success.mock.calls).toEqual([[t('message.smsCodeSent')]])
  await pass(59_000)
  request.ask()
  expect(request).toMatchObject({ captchaVisible: false, countdown: 1 })
  await pass(1000)
  request.ask()
  expect(request).toMatchObject({ captchaVisible: true, countdown: 0 })
})

test('a code that was given up while it was sent says nothing and locks nothing', async () => {
  const onSent = vi.fn()
  const send = () => new Promise((resolve) => setTimeout(resolve, 1000))
  const request = shown(() => useCodeRequest({ send, onSent, onFailed: vi.fn() }))
  void request.handleCaptchaSuccess('id', [1, 2, 3])
  request.stop()
  await pass(2000)
  expect(request).toMatchObject({ sending: false, countdown: 0 })
  expect([onSent.mock.calls, success.mock.calls]).toEqual([[], []])
})

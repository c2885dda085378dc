import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { recoveryDialogPage } from '../main/closing/recovery-dialog-page'

const { send } = vi.hoisted(() => ({ send: vi.fn() }))
vi.mock('electron', () => ({ ipcRenderer: { send } }))

const shown = (id: string) => document.getElementById(id)?.textContent

beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  const html = recoveryDialogPage({
    language: 'en-US',
    title: 'Abnormal',
    message: 'Tasks: <img src=x onerror=alert(1)> & "A1"',
    countdown: '"Skip" in {seconds}s',
    seconds: 15,
    deleteTask: 'Delete',
    skip: 'Skip',
  })
  document.documentElement.innerHTML = html
  await import('./recovery-dialog')
  window.dispatchEvent(new Event('DOMContentLoaded'))
})
afterEach(() => {
  vi.useRealTimers()
  send.mockClear()
})

test('texts from outside are shown as they are', () => {
  expect(shown('message')).toBe('Tasks: <img src=x onerror=alert(1)> & "A1"')
  expect(document.querySelector('img')).toBeNull()
})

test('without a click the tasks are kept after fifteen seconds', () => {
  expect(shown('countdown')).toBe('"Skip" in 15s')
  vi.advanceTimersByTime(14_999)
  expect(shown('countdown')).toBe('"Skip" in 1s')
  expect(send).not.toHaveBeenCalled()
  vi.advanceTimersByTime(5000)
  expect(send).toHaveBeenCalledExactlyOnceWith('recovery-dialog-result', 1)
})

test.each([
  ['delete', 0],
  ['skip', 1],
])('the button "%s" answers %i and ends the countdown', (id, answer) => {
  document.getElementById(id)?.click()
  vi.advanceTimersByTime(20_000)
  expect(send).toHaveBeenCalledExactlyOnceWith('recovery-dialog-result', answer)
})

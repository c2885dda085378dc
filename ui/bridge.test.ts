import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { bridge } from './bridge'

test('what a listener gives back stays in the page', () => {
  const answers: unknown[] = []
  const hear = (callback: (payload: object) => unknown) => {
    answers.push(callback({ size: 2 }))
    return 'stop'
  }
  vi.stubGlobal('appBridge', { onUpdateDownloadComplete: hear })
  const state = reactive({ size: 0 })
  const stop = bridge.onUpdateDownloadComplete((told) => Object.assign(state, told))
  expect([state.size, answers, stop]).toEqual([2, [undefined], 'stop'])
})

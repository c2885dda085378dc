import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import { convertToPrintJob } from '../stores/print-job'
import { setUpPage } from '../test-tools/test-page'
import JobHistoryList from './JobHistoryList.vue'

const failed = (id: string) => ({
  ...convertToPrintJob({ id, items: [{ product_name: `${id}.pdf` }] }),
  status: 'failed' as const,
})
const slide = vi.fn()
const place = document.createElement('div')
let leave = () => {}

beforeEach(async () => {
  await setUpPage()
  vi.useFakeTimers()
  const jobs = [failed('a'), failed('b')]
  const app = createApp(() => h(JobHistoryList, { jobs, onSlide: slide }))
  app.mount(document.body.appendChild(place))
  leave = () => app.unmount()
})
afterEach(() => {
  leave()
  vi.useRealTimers()
})

const point = (job: string, type: string) =>
  place.querySelector(`[data-job="${job}"]`)?.dispatchEvent(new PointerEvent(type))
const openAfter = async (wait: number) => {
  vi.advanceTimersByTime(wait)
  await nextTick()
  return place.querySelector('ol')?.closest<HTMLElement>('[data-job]')?.dataset.job
}

test('rows open and close under a pointer that rests, never on its way to a button', async () => {
  point('a', 'pointermove')
  expect(await openAfter(300)).toBe('a')
  point('a', 'pointerleave')
  for (let way = 0; way < 5; way += 1) {
    point('b', 'pointermove')
    expect(await openAfter(299)).toBe('a')
  }
  expect(slide).toHaveBeenCalledTimes(1)
  expect(await openAfter(1)).toBe('b')
  expect(slide).toHaveBeenCalledTimes(2)
  point('b', 'pointerleave')
  expect(await openAfter(300)).toBeUndefined()
})

test('a row that Escape has closed stays so until the pointer comes back', async () => {
  const escapeKey = new KeyboardEvent('keydown', { key: 'Escape' })
  point('a', 'pointermove')
  expect(await openAfter(300)).toBe('a')
  document.dispatchEvent(escapeKey)
  point('a', 'pointermove')
  expect(await openAfter(300)).toBeUndefined()
  point('a', 'pointerleave')
  point('a', 'pointermove')
  expect(await openAfter(300)).toBe('a')
})

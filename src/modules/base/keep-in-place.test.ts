import type { IpcMainInvokeEvent } from 'electron'
import { expect, test, vi } from 'vitest'
import { TestContents } from '../../main/screen/test-contents'
import { keepInPlace, mayAsk, type PagePlace } from './keep-in-place'

const own = 'https://shop.example/'
const elsewhere = 'ms-settings:display'
const isOwn = (address: string) => address.startsWith(own)

test('a page stays where it belongs, by whatever way it is led', () => {
  const contents = new TestContents()
  const place = { isOwn, onNewWindow: vi.fn(), onOutside: vi.fn() }
  keepInPlace(contents.asContents, place)
  for (const event of ['will-navigate', 'will-redirect']) {
    expect(contents.leadsTo(`${own}a`, { event })).toBe(true)
    expect(contents.leadsTo(elsewhere, { event })).toBe(false)
    expect(contents.leadsTo(elsewhere, { event, isMainFrame: false })).toBe(true)
  }
  for (const address of [`${own}b`, elsewhere]) {
    expect(contents.openWindow(address)).toEqual({ action: 'deny' })
  }
  expect(place.onNewWindow.mock.calls).toEqual([[`${own}b`]])
  expect(place.onOutside.mock.calls).toEqual([[elsewhere], [elsewhere], [elsewhere]])
})

test.each<[string, PagePlace['mayAsk'], string, boolean]>([
  ['set-store-id', 'everything', own, true],
  ['set-store-id', 'everything', 'https://evil.example/', false],
  ['set-store-id', ['open-external-url'], own, false],
  ['open-external-url', ['open-external-url'], own, true],
  ['open-external-url', undefined, own, false],
])('%s, asked by a page that may ask %s, at %s: %s', (channel, allowed, url, answered) => {
  const sender = new TestContents().asContents
  const event = { sender, senderFrame: { url } } as IpcMainInvokeEvent
  expect(mayAsk(event, channel)).toBe(false)
  keepInPlace(sender, { isOwn, mayAsk: allowed })
  expect(mayAsk(event, channel)).toBe(answered)
  expect(mayAsk({ ...event, senderFrame: null }, channel)).toBe(false)
})

test('a page that must rest is answered once in that time, however often it asks', () => {
  vi.useFakeTimers()
  const sender = new TestContents().asContents
  const event = { sender, senderFrame: { url: own } } as IpcMainInvokeEvent
  keepInPlace(sender, { isOwn, mayAsk: ['open-external-url'], restMs: 1000 })
  const answers = Array.from({ length: 21 }, () => {
    const answer = mayAsk(event, 'open-external-url')
    vi.advanceTimersByTime(100)
    return answer
  })
  vi.useRealTimers()
  expect(answers.flatMap((answer, index) => (answer ? index : []))).toEqual([0, 10, 20])
})

import { beforeEach, expect, test, vi } from 'vitest'
import { createApp, defineComponent, h, nextTick, ref } from 'vue'
import { useAimedPress } from './useAimedPress'

const ROW = 50
const tab = ref('failed')
const jobs = ref<{ id: string }[]>([])
let pressed: string[]
let slide: () => void

/** A list of buttons; each row is as high as the others. */
const List = defineComponent(() => {
  const list = ref<HTMLElement | null>(null)
  const { onClick, onKey, onSlide } = useAimedPress(
    list,
    () => tab.value,
    () => jobs.value,
  )
  slide = onSlide
  const row = ({ id }: { id: string }) =>
    h('li', { key: id, 'data-job': id }, h('button', { onClick: () => pressed.push(id) }))
  return () =>
    h('ul', { ref: list, onClickCapture: onClick, onKeydownCapture: onKey }, jobs.value.map(row))
})

const show = async (...ids: string[]) => {
  jobs.value = ids.map((id) => ({ id }))
  await nextTick()
  vi.advanceTimersByTime(1) // a button hears nothing in the instant in which it is drawn
}
const button = (place: number) => document.querySelectorAll('button')[place] as HTMLElement
/** At the time of the test's clock, which the simulated page does not know. */
const dispatch = (place: number, event: Event) => {
  Object.defineProperty(event, 'timeStamp', { value: performance.now() })
  button(place).dispatchEvent(event)
}
const click = (place: number) => {
  const where = { clientY: place * ROW + 10, detail: 1, bubbles: true }
  dispatch(place, new MouseEvent('click', where))
}
/** The browser makes a click of it. */
const pressKey = (place: number, key = 'Enter') => {
  button(place).focus()
  dispatch(place, new KeyboardEvent('keydown', { key, bubbles: true }))
  if (key === 'Enter') dispatch(place, new MouseEvent('click', { bubbles: true }))
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['performance', 'Date'] })
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    const top = [...(this.parentElement?.children ?? [])].indexOf(this) * ROW
    return new DOMRect(0, top, 100, ROW)
  })
  pressed = []
  tab.value = 'failed'
  jobs.value = []
  const place = document.body.appendChild(document.createElement('div'))
  const app = createApp(List)
  app.mount(place)
  await show('a', 'b', 'c')
  vi.advanceTimersByTime(1000)
  return () => {
    app.unmount()
    place.remove()
    vi.useRealTimers()
    vi.restoreAllMocks()
  }
})

test('a click that was meant for a row which has just moved away does nothing', async () => {
  await show('new', 'a', 'b', 'c')
  click(1)
  vi.advanceTimersByTime(300)
  await show('newer', 'new', 'a', 'b', 'c')
  vi.advanceTimersByTime(300)
  click(2)
  expect(pressed).toEqual([])

  vi.advanceTimersByTime(199)
  click(2)
  await show('newer', 'new', 'a', 'c')
  click(1) // stands where it stood
  tab.value = 'success'
  await show('x', 'y')
  click(0)
  expect(pressed).toEqual(['a', 'new', 'x'])
})

test('a click meant for a row that stood there only for a moment does nothing', async () => {
  await show('b', 'c')
  vi.advanceTimersByTime(100) // long enough to see "c" in the second place, and to press
  await show('new', 'b', 'c')
  click(1)
  expect(pressed).toEqual([])
})

test('a row that opens or closes moves those below it, but takes the focus nowhere', () => {
  slide()
  vi.mocked(Element.prototype.getBoundingClientRect).mockImplementation(() => new DOMRect())
  const where = { clientY: ROW + 10, detail: 1, bubbles: true }
  dispatch(2, new MouseEvent('click', where))
  pressKey(2)
  vi.advanceTimersByTime(500)
  dispatch(1, new MouseEvent('click', where))
  expect(pressed).toEqual(['c', 'b'])
})

test('the Enter key does not press what the focus has just been handed to', async () => {
  pressKey(0)
  await show('b', 'c')
  pressKey(0)
  expect(pressed).toEqual(['a'])
  pressKey(0, 'Tab')
  pressKey(1)
  expect(pressed).toEqual(['a', 'c'])
})

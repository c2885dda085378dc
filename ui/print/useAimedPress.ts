import { onMounted, onUnmounted, type Ref, watch } from 'vue'

/** So long a press can have been on its way when the rows moved. */
const REACTION = 500

interface Row {
  job?: string
  top: number
  bottom: number
}
const rowAt = (rows: Row[], y: number) => rows.find(({ top, bottom }) => top <= y && y < bottom)
const jobOf = (element: Element | null) => element?.closest<HTMLElement>('[data-job]')?.dataset.job

/**
 * A retried order leaves the list at once; one that has just failed pushes the others down, and so does a row that
 * opens. Whoever presses a button then, as with the second half of a double click, meant what stood there before,
 * and would reprint somebody else's order: such a press does nothing.
 */
export function useAimedPress(
  list: Ref<HTMLElement | null>,
  tab: () => string,
  /** what the tab shows, in the order of the rows. An order with an error has a higher one */
  jobs: () => { id: unknown; error?: string }[],
) {
  /** `lower` by so many pixels than they are now. */
  const look = (lower = 0) =>
    [...(list.value?.querySelectorAll('[data-job]') ?? [])].map((row): Row => {
      const { top, bottom } = row.getBoundingClientRect()
      return { job: jobOf(row), top: top + lower, bottom: bottom + lower }
    })
  const places = remembered(look)
  const focused = remembered(() => jobOf(document.activeElement))
  const forget = () => {
    places.forget()
    focused.forget()
  }

  // Runs before the change is drawn. Another tab is looked at before it is pressed.
  const order = () =>
    jobs()
      .map(({ id, error = '' }) => `${id}${error}`)
      .join()
  watch([tab, order], ([now], [former]) => {
    if (now !== former) return forget()
    places.note()
    focused.note()
  })

  // A band that comes or goes above the page moves all of it, and is heard of when it has.
  let top = 0
  const topOf = (page: Element) => page.getBoundingClientRect().top
  const observer = new ResizeObserver(([page]) => {
    const before = top
    top = page ? topOf(page.target) : before
    if (top !== before) places.note(look(before - top))
  })
  onMounted(() => {
    const page = document.querySelector('main')
    if (!page) return
    top = topOf(page)
    observer.observe(page)
  })
  onUnmounted(() => observer.disconnect())

  /** For the capturing phase of the list's clicks. */
  function onClick(event: MouseEvent) {
    const isByKey = event.detail === 0
    const meant = isByKey
      ? focused.before(event.timeStamp)
      : places.before(event.timeStamp).map((rows) => rowAt(rows, event.clientY)?.job)
    const pressed = jobOf(event.target as Element)
    if (meant.some((job) => job !== pressed)) event.stopPropagation()
  }

  /** A held Enter key presses once. Whoever moves on by another key means the next press. */
  function onKey(event: KeyboardEvent) {
    if (event.repeat && event.key === 'Enter') event.preventDefault()
    else if (!['Enter', ' '].includes(event.key)) forget()
  }

  /** Rows are about to slide though the list stays the same. The focus stays with its row. */
  const onSlide = () => places.note()

  return { onClick, onKey, onSlide }
}

/** What there was before each change that a press on its way may not know of. */
function remembered<What>(look: () => What) {
  let past: { what: What; until: number }[] = []
  const since = (time: number) => past.filter(({ until }) => time - until < REACTION)
  return {
    before: (time: number) => since(time).map(({ what }) => what),
    note(what = look()) {
      const until = performance.now()
      past = [...since(until), { what, until }]
    },
    forget() {
      past = []
    },
  }
}

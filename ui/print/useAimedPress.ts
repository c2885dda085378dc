import { type Ref, watch } from 'vue'

/** So long a press can have been on its way when the list changed. */
const REACTION = 500

const idOf = ({ id }: { id: unknown }) => id
const jobOf = (element: Element | null) => element?.closest<HTMLElement>('[data-job]')?.dataset.job

/**
 * A retried order leaves the list at once, and one that has just failed pushes the others down. Whoever presses a
 * button then, as with the second half of a double click, meant what stood there before, and would reprint
 * somebody else's order: such a press does nothing.
 */
export function useAimedPress(
  list: Ref<HTMLElement | null>,
  tab: () => string,
  /** what the tab shows, in the order of the rows */
  jobs: () => { id: unknown }[],
) {
  /** the rows as they stood before the change, and the one that had the focus */
  let before: { job?: string; top: number; bottom: number }[] = []
  let focused: string | undefined
  let notedAt = Number.NEGATIVE_INFINITY
  let changedAt = Number.NEGATIVE_INFINITY
  const forget = () => {
    notedAt = Number.NEGATIVE_INFINITY
    changedAt = Number.NEGATIVE_INFINITY
  }

  function note() {
    before = [...(list.value?.querySelectorAll('[data-job]') ?? [])].map((row) => {
      const { top, bottom } = row.getBoundingClientRect()
      return { job: jobOf(row), top, bottom }
    })
    focused = jobOf(document.activeElement)
  }

  // Runs before the change is drawn. Another tab is looked at before it is pressed.
  const order = () => jobs().map(idOf).join()
  watch([tab, order], ([now], [former]) => {
    if (now !== former) return forget()
    changedAt = performance.now()
    // Of changes in quick succession the first one may have spoiled the aim.
    if (changedAt - notedAt < REACTION) return
    notedAt = changedAt
    note()
  })

  /** For the capturing phase of the list's clicks. */
  function onClick(event: MouseEvent) {
    if (event.timeStamp - changedAt >= REACTION) return
    const isByKey = event.detail === 0
    const y = event.clientY
    const meant = isByKey ? focused : before.find(({ top, bottom }) => top <= y && y < bottom)?.job
    if (jobOf(event.target as Element) !== meant) event.stopPropagation()
  }

  /** A held Enter key presses once. Whoever moves on by another key means the next press. */
  function onKey(event: KeyboardEvent) {
    if (event.repeat && event.key === 'Enter') event.preventDefault()
    else if (!['Enter', ' '].includes(event.key)) forget()
  }

  return { onClick, onKey }
}

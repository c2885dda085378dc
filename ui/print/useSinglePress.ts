/** Windows takes two clicks within this time for one double click. */
const DOUBLE_CLICK = 500
/** A hand moves a little between them. */
const SAME_PLACE = 8

/**
 * A retried job leaves the list at once, and the next one slides under the pointer: the second half of a
 * double click would reprint somebody else's order. It is taken for what it is, and so is a held Enter key.
 */
export function useSinglePress() {
  let last = { time: Number.NEGATIVE_INFINITY, x: 0, y: 0 }

  /** For the capturing phase of a list's clicks. */
  function onClick(event: MouseEvent) {
    if (!(event.target as Element).closest('button')) return
    const isByKey = event.detail === 0
    const isNear = Math.hypot(event.clientX - last.x, event.clientY - last.y) < SAME_PLACE
    if (event.timeStamp - last.time < DOUBLE_CLICK && (isByKey || isNear)) event.stopPropagation()
    last = { time: event.timeStamp, x: event.clientX, y: event.clientY }
  }

  /** Whoever goes on by another key means the next press. */
  function onKey(event: KeyboardEvent) {
    if (event.repeat && event.key === 'Enter') event.preventDefault()
    else if (event.key !== 'Enter') last.time = Number.NEGATIVE_INFINITY
  }

  /** The list has just changed after all: an impatient click was meant for what stood there. */
  function onChanged() {
    last.time = performance.now()
  }

  return { onClick, onKey, onChanged }
}

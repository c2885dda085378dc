/** No column gets narrower, in pixels. */
export const MIN_COLUMN_WIDTH = 56
const KEY_STEP = 16

let remove: (() => void) | undefined

const cellOf = (target: EventTarget | null) => {
  const handle = target instanceof Element ? target.closest('.resize-handle') : null
  return handle?.closest<HTMLTableCellElement>('table.data-tbl th')
}

/** Fixes every column where it is, so that only one changes; answers how to change that one. */
function holdColumns(cell: HTMLTableCellElement) {
  const table = cell.closest('table') as HTMLTableElement
  const cells = [...table.querySelectorAll('th')]
  const widths = cells.map((other) => other.getBoundingClientRect().width)
  cells.forEach((other, index) => {
    other.style.width = `${widths[index]}px`
  })
  const width = cell.getBoundingClientRect().width
  const whole = table.getBoundingClientRect().width
  return (by: number) => {
    const wanted = Math.max(MIN_COLUMN_WIDTH, width + by)
    cell.style.width = `${wanted}px`
    table.style.width = `${Math.max(MIN_COLUMN_WIDTH, whole + wanted - width)}px`
    cell.querySelector('.resize-handle')?.setAttribute('aria-valuenow', String(Math.round(wanted)))
  }
}

/**
 * Lets the operator widen the columns of every `data-tbl` at the handles in its head, by pointer and by
 * arrow keys. Installed once; answers how to remove it.
 */
export function installColumnResize(): () => void {
  if (remove) return remove
  const listening = new AbortController()
  let endDrag = () => {}

  function startDrag(press: PointerEvent) {
    const cell = press.button === 0 && cellOf(press.target)
    if (!cell) return
    press.preventDefault()
    const widen = holdColumns(cell)
    const { style } = document.body
    const before = { cursor: style.cursor, userSelect: style.userSelect }
    Object.assign(style, { cursor: 'col-resize', userSelect: 'none' })
    try {
      ;(press.target as Element).setPointerCapture(press.pointerId)
    } catch {}
    const drag = new AbortController()
    endDrag = () => {
      drag.abort()
      Object.assign(style, before)
    }
    const { signal } = drag
    const follow = (move: PointerEvent) => widen(move.clientX - press.clientX)
    document.addEventListener('pointermove', follow, { signal })
    document.addEventListener('pointerup', () => endDrag(), { signal })
    document.addEventListener('pointercancel', () => endDrag(), { signal })
  }

  function pressKey(press: KeyboardEvent) {
    const by = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[press.key]
    const cell = by && cellOf(press.target)
    if (!cell) return
    press.preventDefault()
    holdColumns(cell)(by)
  }

  document.addEventListener('pointerdown', startDrag, { signal: listening.signal })
  document.addEventListener('keydown', pressKey, { signal: listening.signal })
  remove = () => {
    endDrag()
    listening.abort()
    remove = undefined
  }
  return remove
}

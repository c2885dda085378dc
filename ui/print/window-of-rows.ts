export interface Scrolling {
  count: number
  /** from one row's top to the next one's */
  pitch: number
  position: number
  height: number
  /** the row that shows its details, and by how much that makes it higher */
  open?: { index: number; extra: number }
}

/** Rendered on either side of what is in view. */
const SPARE_ROWS = 8
const noneOpen = { index: -1, extra: 0 }

/** Which rows of a long list are rendered, and the space that stands for those above and below. */
export function windowOf(scrolling: Scrolling) {
  const { count, pitch, position, height, open = noneOpen } = scrolling
  const isOpenAbove = open.index >= 0 && open.index * pitch < position
  const offset = isOpenAbove ? position - open.extra : position
  const within = (row: number) => Math.min(count, Math.max(0, row))
  const start = within(Math.floor(offset / pitch) - SPARE_ROWS)
  const end = within(Math.ceil((offset + height) / pitch) + SPARE_ROWS)
  const isOpenBefore = open.index >= 0 && open.index < start
  return {
    start,
    end,
    above: start * pitch + (isOpenBefore ? open.extra : 0),
    below: (count - end) * pitch,
  }
}

import { type Ref, watch } from 'vue'

/**
 * Rows name their job in `data-job`. The focus stays with its job while the list changes around it, and goes
 * on to the next row when the job leaves.
 */
export function useKeptFocus(list: Ref<HTMLElement | null>, jobs: () => unknown) {
  /** the focused row first, then the heirs in their order */
  let heirs: string[] = []

  const rows = () => [...(list.value?.querySelectorAll<HTMLElement>('[data-job]') ?? [])]
  const hasFocus = (place: HTMLElement) => place.contains(document.activeElement)

  watch(jobs, () => {
    const shown = rows()
    const focused = shown.findIndex(hasFocus)
    heirs = [...shown.slice(focused), ...shown.slice(0, focused).reverse()].map(
      ({ dataset }) => dataset.job ?? '',
    )
    if (focused < 0) heirs = []
  })

  watch(
    jobs,
    () => {
      if (!heirs.length || !list.value || hasFocus(list.value)) return
      const shown = new Map(rows().map((row) => [row.dataset.job, row]))
      const heir = heirs.map((job) => shown.get(job)).find(Boolean)
      // The last row has left: the list itself keeps the place.
      const next = heir?.querySelector('button') ?? heir ?? list.value
      next.focus()
    },
    { flush: 'post' },
  )
}

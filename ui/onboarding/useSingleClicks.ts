import { onMounted, type Ref } from 'vue'

/**
 * An impatient operator clicks twice and means it once. The second half of a double click would take a
 * choice back, or press what the next step has in the same place.
 */
export function useSingleClicks(area: Ref<HTMLElement | null>) {
  const ignoreSecondHalf = (event: MouseEvent) => {
    if (event.detail < 2) return
    event.stopPropagation()
    event.preventDefault()
  }
  onMounted(() => area.value?.addEventListener('click', ignoreSecondHalf, { capture: true }))
}

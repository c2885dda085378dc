import { onMounted, onUnmounted, type Ref, reactive } from 'vue'

/** Follows the nearest element that scrolls around a list. */
export function useScrollBox(list: Ref<HTMLElement | null>) {
  const box = reactive({ position: 0, height: 0 })
  let element: HTMLElement | undefined
  const follow = () => {
    box.position = element?.scrollTop ?? 0
    box.height = element?.clientHeight ?? 0
  }
  let observer: ResizeObserver | undefined
  onMounted(() => {
    element = scrollBoxOf(list.value)
    if (!element) return
    element.addEventListener('scroll', follow, { passive: true })
    observer = new ResizeObserver(follow)
    observer.observe(element)
    follow()
  })
  onUnmounted(() => {
    element?.removeEventListener('scroll', follow)
    observer?.disconnect()
  })

  /** How far the list's top lies below that of all that scrolls. */
  const topOfList = () =>
    list.value && element
      ? list.value.getBoundingClientRect().top -
        element.getBoundingClientRect().top +
        element.scrollTop
      : 0

  return { box, topOfList }
}

function scrollBoxOf(list: HTMLElement | null) {
  for (let place = list?.parentElement; place; place = place.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(place).overflowY)) return place
  }
  return undefined
}

import {
  type InjectionKey,
  inject,
  onActivated,
  onDeactivated,
  onMounted,
  onUnmounted,
  ref,
} from 'vue'
import { type RouteLocationRaw, useRouter } from 'vue-router'

/**
 * Runs once at each showing of the page, its first included: the layout keeps most pages alive while
 * others are shown, and what such a page holds is built only once.
 */
export function onPageShown(show: () => unknown, hide?: () => unknown) {
  let isShown = false
  const enter = () => {
    if (isShown) return
    isShown = true
    void show()
  }
  const leave = () => {
    if (!isShown) return
    isShown = false
    void hide?.()
  }
  onMounted(enter)
  onActivated(enter)
  onDeactivated(leave)
  onUnmounted(leave)
}

/** Whether the page stands before the operator now. */
export function usePageIsShown() {
  const isShown = ref(false)
  const turn = (to: boolean) => () => {
    isShown.value = to
  }
  onPageShown(turn(true), turn(false))
  return isShown
}

/** Leads to other pages, but only from the page that is shown: what ends later takes nobody away. */
export function usePageRouter() {
  const router = useRouter()
  const isShown = usePageIsShown()
  return {
    push: async (to: RouteLocationRaw) => void (isShown.value && (await router.push(to))),
    replace: async (to: RouteLocationRaw) => void (isShown.value && (await router.replace(to))),
  }
}

/** Offered by the layout's page area to the page that it shows. */
export const LEAVE_FOR_GOOD: InjectionKey<() => void> = Symbol('leave for good')

/** Lets a page that has done its work give up being kept: the next visit finds a new one. */
export const useLeaveForGood = () => inject(LEAVE_FOR_GOOD, () => {})

/** Repeats something as long as the page is shown, beginning with the showing. */
export function whilePageShown(every: number, act: () => void) {
  let timer: number | undefined
  onPageShown(
    () => {
      act()
      timer = window.setInterval(act, every)
    },
    () => clearInterval(timer),
  )
}

import { type Ref, watch } from 'vue'
import type { ActionGroup } from '../actions'

/**
 * The focus follows the wizard: each new step gets it, and after work that locked the step it is back
 * where it was.
 */
export function useWizardFocus(
  step: Ref<HTMLElement | null>,
  place: () => string,
  actions: ActionGroup,
) {
  let before: Element | null = null
  let focusedPlace = place()

  watch(
    () => actions.busy,
    (isBusy) => {
      if (isBusy) before = document.activeElement
    },
    { flush: 'sync' },
  )
  watch(
    [place, () => actions.busy],
    () => {
      // What is locked takes no focus.
      if (actions.busy) return
      const isNew = focusedPlace !== place()
      focusedPlace = place()
      if (isNew && !step.value?.contains(document.activeElement)) step.value?.focus()
      else if (document.activeElement === document.body) (before as HTMLElement | null)?.focus()
    },
    { flush: 'post' },
  )
}

import { reactive, ref } from 'vue'

/** One thing at a time: while an action of the group runs, no other of it starts. */
export interface ActionGroup {
  busy: boolean
}
export const useActionGroup = (): ActionGroup => reactive({ busy: false })

export interface Action<Sent extends unknown[]> {
  /** from its start to its end */
  readonly busy: boolean
  run(...sent: Sent): Promise<void>
}

/**
 * What a click or the Enter key starts. It ignores a second start while it runs, and runs to its end, also
 * when its page has been left meanwhile.
 */
export function useAction<Sent extends unknown[]>(
  act: (...sent: Sent) => unknown,
  group?: ActionGroup,
): Action<Sent> {
  const busy = ref(false)
  async function run(...sent: Sent) {
    if (busy.value || group?.busy) return
    busy.value = true
    if (group) group.busy = true
    try {
      await act(...sent)
    } catch (error) {
      console.error('[UI] an action failed:', error)
    } finally {
      busy.value = false
      if (group) group.busy = false
    }
  }
  return reactive({ busy, run })
}

/**
 * Of several questions only the newest may fill a page: `const isNewest = ask()` before the request,
 * `if (!isNewest()) return` after it. Calling it also makes all earlier answers worthless.
 */
export function newestOnly() {
  let last = 0
  return () => {
    last += 1
    const mine = last
    return () => mine === last
  }
}

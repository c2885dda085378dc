import { type Ref, watch } from 'vue'

export type SavedSetting<Value> = ReturnType<typeof savedSetting<Value>>

/**
 * A control's value beside the one that was saved last. The operator changes it while configurations
 * arrive: one that was asked for before a change must not undo it.
 */
export function savedSetting<Value>(control: Ref<Value>) {
  let saved = control.value
  let changedAt = Number.NEGATIVE_INFINITY
  let savedAt = Number.NEGATIVE_INFINITY
  const noteChange = () => {
    changedAt = performance.now()
  }
  watch(control, noteChange, { flush: 'sync' })

  /** Shows what was saved last. */
  function restore() {
    control.value = saved
    changedAt = Number.NEGATIVE_INFINITY
  }

  return {
    get value() {
      return control.value
    },
    set value(value) {
      control.value = value
    },
    get saved() {
      return saved
    },
    /** a value saved, or on its way, since that time */
    isNewerThan: (askedAt: number) => savedAt > askedAt,
    restore,

    /** Takes a configuration's value, as far as the operator has not changed it since it was asked for. */
    load(value: Value, askedAt: number) {
      if (savedAt > askedAt) return
      saved = value
      if (changedAt < askedAt) restore()
    },

    /** The control's value is the saved one once the work has succeeded. */
    async save(work: () => Promise<unknown>) {
      const value = control.value
      savedAt = Number.POSITIVE_INFINITY
      try {
        await work()
        saved = value
      } finally {
        savedAt = performance.now()
      }
    },
  }
}

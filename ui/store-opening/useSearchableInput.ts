/*
 * Drives a text field whose list narrows to the labels that contain the typed text. A given value
 * is turned into its label, a text that differs from the given value goes out through `update`,
 * and choosing a row or leaving the field is reported on top of that. `settled` keeps the text to
 * fall back on where only listed options may stand.
 */
import { computed, onUnmounted, ref, watch } from 'vue'
import { fieldOf, type Option } from './option'

/** The rules of the field may still come to it after a row of its list was pressed. */
const LEAVING_TIME = 200

interface Field {
  modelValue: string
  options: Option[]
  labelKey: string
  valueKey: string
  selectOnly: boolean
}
interface Events {
  update(text: string): void
  select(option: Option): void
  change(text: string): void
}

/** A text field with a list of what it may mean. */
export function useSearchableInput(field: Field, events: Events) {
  const text = ref(field.modelValue)
  const isOpen = ref(false)
  /** the row that the arrow keys have reached */
  const active = ref(-1)
  /** what was chosen or given last */
  let settled = field.modelValue
  let leaving: ReturnType<typeof setTimeout> | undefined

  const labelOf = (option: Option) => fieldOf(option, field.labelKey)
  const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

  /** A value that stands for an option is shown as its label. */
  function shownFor(value: string) {
    const option = value && field.options.find((one) => fieldOf(one, field.valueKey) === value)
    return option ? labelOf(option) : value
  }

  const shown = computed(() => {
    const wanted = text.value.trim().toLowerCase()
    return field.options.filter((option) => labelOf(option).toLowerCase().includes(wanted))
  })
  const isListShown = computed(() => isOpen.value && shown.value.length > 0)

  watch(
    () => [field.modelValue, field.options] as const,
    ([value]) => {
      // Options that arrive after their value come through here too and turn it into its label.
      // Typed text that returns as the given value is already equal, so `settled` does not follow
      // each letter.
      if (shownFor(value) !== text.value) text.value = settled = shownFor(value)
    },
    { immediate: true },
  )
  // The sync flush sends `update` out before `choose` goes on to call `select`.
  watch(
    text,
    (now) => {
      if (now !== field.modelValue) events.update(now)
    },
    { immediate: true, flush: 'sync' },
  )
  // A narrowed list has other rows at the same index, so Enter could otherwise choose one that was
  // never reached.
  watch([isListShown, shown], () => {
    active.value = -1
  })

  function open() {
    isOpen.value = field.options.length > 0
  }

  function choose(option: Option) {
    text.value = settled = labelOf(option)
    isOpen.value = false
    events.select(option)
  }

  function type(typed: string) {
    text.value = typed
    if (!field.options.length) return
    // `shown` already follows the new text here. Typing "mitte" chooses "Mitte" if no other label
    // contains it; with "Mitte 2" in the list as well, the list stays open.
    const [only, ...others] = shown.value
    const isMeant = only && !others.length && isSame(labelOf(only), typed)
    if (isMeant && !field.selectOnly) choose(only)
    else open()
  }

  function leave() {
    clearTimeout(leaving)
    leaving = setTimeout(() => {
      isOpen.value = false
      const isKnown = field.options.some((option) => labelOf(option) === text.value)
      if (field.selectOnly && !isKnown) text.value = settled
      events.change(text.value)
    }, LEAVING_TIME)
  }

  function press(event: Event | KeyboardEvent) {
    if (!(event instanceof KeyboardEvent)) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      event.preventDefault()
      if (!isListShown.value) return open()
      const count = shown.value.length
      // With 3 rows, down from 2 gives (2 + 1 + 3) % 3 = 0 and up from 0 gives 2. Up from -1 would
      // give 1, hence the case of its own for the last row.
      active.value =
        active.value < 0 && step < 0 ? count - 1 : (active.value + step + count) % count
    } else if (event.key === 'Enter') {
      const option = isListShown.value && shown.value[active.value]
      if (option) {
        event.preventDefault()
        choose(option)
      }
    } else if (event.key === 'Escape') {
      isOpen.value = false
      ;(event.target as HTMLElement).blur()
    }
  }

  onUnmounted(() => clearTimeout(leaving))
  return { text, shown, active, isListShown, labelOf, open, choose, type, leave, press }
}

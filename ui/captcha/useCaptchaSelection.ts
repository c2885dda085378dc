import { computed, onUnmounted, type Ref, ref } from 'vue'
import { toast } from '../feedback'
import { t } from '../i18n'

export const TARGET_COUNT = 3

const MARK_FOR = 500
const CHECK_AFTER = 300
const CHECK_LASTS = 500
const PASSED_FOR = 1200
const FAILED_FOR = 1500

const ascending = (numbers: number[]) => [...numbers].sort((a, b) => a - b)

/** The picks of one captcha and their check; `passed` hears of the picks in the order of the clicks. */
export function useCaptchaSelection(
  targetIndices: Ref<number[]>,
  passed: (picked: number[]) => void,
) {
  const selectedIndices = ref<number[]>([])
  const correctIndices = ref<number[]>([])
  const wrongIndices = ref<number[]>([])
  const showResult = ref(false)
  const resultClass = ref<'success' | 'error' | ''>('')
  const resultText = ref('')
  const verifying = ref(false)
  const shakingIndex = ref(-1)
  const rippleIndex = ref(-1)
  const progressPercent = computed(() => (selectedIndices.value.length / TARGET_COUNT) * 100)

  /** They end with the captcha, or one that was given up would still send a code. */
  const timers = new Set<ReturnType<typeof setTimeout>>()
  const after = (milliseconds: number, act: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer)
      act()
    }, milliseconds)
    timers.add(timer)
  }
  function stopTimers() {
    for (const timer of timers) clearTimeout(timer)
    timers.clear()
  }
  onUnmounted(stopTimers)

  const mark = (index: Ref<number>, cell: number) => {
    index.value = cell
    after(MARK_FOR, () => {
      if (index.value === cell) index.value = -1
    })
  }

  function handleItemClick(cell: number) {
    if (showResult.value || verifying.value) return
    const picks = selectedIndices.value
    if (picks.includes(cell)) {
      selectedIndices.value = picks.filter((picked) => picked !== cell)
    } else if (picks.length < TARGET_COUNT) {
      selectedIndices.value = [...picks, cell]
      mark(rippleIndex, cell)
      if (selectedIndices.value.length === TARGET_COUNT) after(CHECK_AFTER, handleVerify)
    } else mark(shakingIndex, cell)
  }

  function handleVerify() {
    if (verifying.value) return
    if (selectedIndices.value.length !== TARGET_COUNT) {
      toast.warning(t('captcha.completeSelection'))
      return
    }
    verifying.value = true
    const targets = ascending(targetIndices.value)
    const wrong = ascending(selectedIndices.value).filter((pick, at) => pick !== targets[at])
    correctIndices.value = [...targetIndices.value]
    wrongIndices.value = wrong
    after(CHECK_LASTS, () => tell(wrong.length === 0))
  }

  function tell(isRight: boolean) {
    showResult.value = true
    resultClass.value = isRight ? 'success' : 'error'
    resultText.value = t(isRight ? 'captcha.verifySuccess' : 'captcha.orderError')
    if (isRight) after(PASSED_FOR, () => passed([...selectedIndices.value]))
    else after(FAILED_FOR, reset)
  }

  /** Back to no picks; what still runs of a check runs no more. */
  function reset() {
    stopTimers()
    selectedIndices.value = []
    correctIndices.value = []
    wrongIndices.value = []
    shakingIndex.value = rippleIndex.value = -1
    showResult.value = verifying.value = false
    resultClass.value = resultText.value = ''
  }

  return {
    selectedIndices,
    correctIndices,
    wrongIndices,
    showResult,
    resultClass,
    resultText,
    verifying,
    shakingIndex,
    rippleIndex,
    progressPercent,
    handleItemClick,
    handleVerify,
    reset,
  }
}

/*
 * Counts a ref down from 15 to 0 by one each second, with one interval that ends at 0 or on
 * unmount.
 */
import { onUnmounted, ref } from 'vue'

const SECONDS = 15

/** Time to read what will be gone. */
export function useResetCountdown() {
  const countdown = ref(SECONDS)
  let timer: ReturnType<typeof setInterval> | undefined

  const stopCountdown = () => clearInterval(timer)
  function resetCountdown() {
    stopCountdown()
    countdown.value = SECONDS
  }
  function startCountdown() {
    // Clears a running interval first, or two would count down together.
    resetCountdown()
    timer = setInterval(() => {
      countdown.value -= 1
      if (countdown.value <= 0) stopCountdown()
    }, 1000)
  }
  onUnmounted(stopCountdown)

  return { countdown, startCountdown, stopCountdown, resetCountdown }
}

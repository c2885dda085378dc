import { onUnmounted, reactive } from 'vue'
import { toast } from '../feedback'
import { t } from '../i18n'

/** Seconds until the next code may be asked for. */
const WAIT = 60

interface Sending {
  /** asks the cloud for the code */
  send(captchaId: string, picked: number[]): Promise<unknown>
  onSent?(): void
  onFailed(error: unknown): void
}

export type CodeRequest = ReturnType<typeof useCodeRequest>

/** A code by SMS: first the captcha, then the request, then a minute of waiting. */
export function useCodeRequest({ send, onSent, onFailed }: Sending) {
  let timer: ReturnType<typeof setInterval> | undefined
  /** what was begun before a stop says nothing after it */
  let round = 0

  const request = reactive({
    captchaVisible: false,
    sending: false,
    countdown: 0,

    /** Opens the captcha, unless a code is under way or was sent just now. */
    ask() {
      if (!request.sending && !request.countdown) request.captchaVisible = true
    },

    async handleCaptchaSuccess(captchaId: string, picked: number[]) {
      if (request.sending) return
      const mine = round
      request.captchaVisible = false
      request.sending = true
      try {
        await send(captchaId, picked)
        if (mine !== round) return
        toast.success(t('message.smsCodeSent'))
        countDown()
        onSent?.()
      } catch (error) {
        if (mine === round) onFailed(error)
      } finally {
        if (mine === round) request.sending = false
      }
    },

    /** Gives up the countdown, the captcha, and whatever a sent request would still do. */
    stop() {
      round += 1
      clearInterval(timer)
      Object.assign(request, { captchaVisible: false, sending: false, countdown: 0 })
    },
  })

  function countDown() {
    clearInterval(timer)
    request.countdown = WAIT
    timer = setInterval(() => {
      request.countdown -= 1
      if (request.countdown <= 0) clearInterval(timer)
    }, 1000)
  }

  onUnmounted(() => request.stop())
  return request
}

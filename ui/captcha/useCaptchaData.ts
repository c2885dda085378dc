import { onUnmounted, ref } from 'vue'
import { getCaptcha } from '../api/account'
import type { Captcha } from '../api/records'
import { contentOf } from '../api/sign-in'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'

export interface CaptchaIcon {
  emoji: string
}

/** Fetches a captcha: nine icons, and which of them to find. */
export function useCaptchaData() {
  const loading = ref(false)
  const refreshing = ref(false)
  const icons = ref<CaptchaIcon[]>([])
  const targetIndices = ref<number[]>([])
  const captchaId = ref('')
  let isGone = false
  onUnmounted(() => {
    isGone = true
  })

  async function fetchCaptcha() {
    loading.value = refreshing.value = true
    try {
      const captcha: Partial<Captcha> = contentOf(await getCaptcha())
      const { captcha_id, grid, target_icons } = captcha
      if (!captcha_id || !Array.isArray(grid)) {
        console.error('Invalid captcha data:', captcha)
        toast.error(t('captcha.fetchFailedFormat'))
        return
      }
      captchaId.value = captcha_id
      icons.value = grid.map((emoji) => ({ emoji }))
      targetIndices.value = (target_icons ?? [])
        .map((icon) => grid.indexOf(icon))
        .filter((at) => at >= 0)
    } catch (error) {
      console.error('Captcha error:', error)
      if (!isGone) toast.error(reasonOf(error, t('captcha.fetchFailed')))
    } finally {
      loading.value = refreshing.value = false
    }
  }

  return { loading, refreshing, icons, targetIndices, captchaId, fetchCaptcha }
}

import { onUnmounted, ref } from 'vue'
import { useRouter } from 'vue-router'
import { toast } from '../feedback'
import { t } from '../i18n'
import { onPageShown, useLeaveForGood, usePageIsShown } from '../page'
import { resetOnboardingCache } from '../shell/set-up-check'
import { useOnboardingStore } from '../stores/onboarding'

/** The end of the wizard: the terminal counts as set up, the print board opens, and nothing stays behind. */
export function useWizardEnd() {
  const onboarding = useOnboardingStore()
  const router = useRouter()
  const isShown = usePageIsShown()
  const leaveForGood = useLeaveForGood()
  const hasEnded = ref(false)

  async function end() {
    try {
      await onboarding.complete()
    } catch (error) {
      console.error('[Onboarding] 完成引导失败:', error)
      toast.error(t('settings.saveFailed'))
      return
    }
    resetOnboardingCache(true)
    hasEnded.value = true
    if (isShown.value) await leave()
  }

  async function leave() {
    leaveForGood()
    await router.replace('/print').catch(() => {})
    // A navigation that failed, or was sent back, must not leave a finished wizard on the screen.
    if (!router.currentRoute.value.fullPath.includes('/print')) location.hash = '#/print'
  }

  // It ended while the operator read the help page.
  onPageShown(() => {
    if (hasEnded.value) void leave()
  })
  onUnmounted(() => {
    onboarding.storeBindData.password = ''
  })

  return { hasEnded, end }
}

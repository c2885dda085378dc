import { computed, watch } from 'vue'
import type { MessageKey } from '../../src/i18n/catalogue-keys'
import { t } from '../i18n'
import { useOnboardingStore } from '../stores/onboarding'
import { COMPANY_STEP, STORE_STEP } from '../stores/onboarding-rules'

const labels: MessageKey[] = [
  'onboarding.stepStart',
  'onboarding.stepConfirmCompany',
  'onboarding.stepBindStore',
  'onboarding.stepDeviceRegister',
  'onboarding.stepAddPrinter',
  'onboarding.stepComplete',
]

/** Steps are counted from 0, and shown from 1 on. */
export function useWizardNavigation() {
  const onboarding = useOnboardingStore()
  const displayStep = computed(() => onboarding.currentStep + 1)

  function getStepLabel(shown: number) {
    const label = labels[shown - 1]
    return label ? t(label) : ''
  }

  const handleNext = () => void onboarding.nextStep()

  async function handlePrev() {
    if (!onboarding.canGoBack()) return
    const wasAtStores = onboarding.currentStep === STORE_STEP
    const moves = [onboarding.prevStep()]
    // Back to the choice among the companies of the phone, which is checked already. All in one go, so
    // that the phone check does not flash up.
    if (wasAtStores) {
      moves.push(onboarding.setSubStep('login'), onboarding.setTenantConfirmSubStep('select'))
    }
    await Promise.all(moves)
  }

  watch(
    () => onboarding.currentStep,
    async (step) => {
      if (step === COMPANY_STEP) return
      void onboarding.setSubStep('login')
      if (onboarding.tenantConfirmSubStep !== 'verify') {
        await onboarding.setTenantConfirmSubStep('verify')
      }
    },
  )
  // Who has chosen what went with the page that knew it: a new one begins at the start.
  if (onboarding.currentStep > 0) void onboarding.setStep(0)

  return { displayStep, getStepLabel, handleNext, handlePrev }
}

import { forget } from '../browser-storage'
import { confirmed } from '../feedback'
import { t } from '../i18n'
import { useOnboardingStore } from '../stores/onboarding'
import { PRINTER_STEP, STORE_STEP } from '../stores/onboarding-rules'

/** Leaves a step out, after a question where the operator would miss something. */
export function useWizardSkip(fromLogin: () => boolean, end: () => Promise<void>) {
  const onboarding = useOnboardingStore()

  async function handleSkipStep() {
    const step = onboarding.currentStep
    if (!onboarding.canSkipStep(step)) return
    // A store that the merchant had has its printers: none is missing.
    if (step === PRINTER_STEP && fromLogin()) return end()
    const isSure = await confirmed({
      type: 'warning',
      title: t('onboarding.skipStep'),
      text: onboarding.getSkipWarning(step) ?? t('onboarding.skipStepConfirm'),
      yes: t('onboarding.confirmSkip'),
      no: t('onboarding.continueSetup'),
    })
    if (!isSure) return
    // The login page would take it for this terminal's company, and read its number as another one's.
    if (step === STORE_STEP) forget('onboarding_tenant_info')
    await onboarding.skipStep(step)
    await (onboarding.shouldSkipToEnd(step) ? end() : onboarding.nextStep())
  }

  return { handleSkipStep }
}

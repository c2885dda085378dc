/*
 * Keeps the wizard's position in one reactive object and mirrors it to the main process. The
 * setters, the two step walkers and `skipStep` go through `move`, which changes the object first
 * and then sends a snapshot of it. `loadState` is the way back, and `startOver` works in memory
 * alone, so the kept position survives it.
 */
import { reactive } from 'vue'
import type { OnboardingState } from '../../src/shared/records/onboarding'
import { bridge, bridgeHas } from '../bridge'
import { LAST_STEP, PRINTER_STEP } from './onboarding-rules'

/**
 * A function, not a constant, so that `startOver` gets a fresh `skippedSteps` array.
 */
const start = () => ({
  currentStep: 0,
  subStep: 'login' as 'login' | 'register',
  registerStep: 0,
  tenantConfirmSubStep: 'verify' as 'verify' | 'select',
  skippedSteps: [] as number[],
  isPrinterSkipped: false,
  isSkippedAll: false,
  promptDismissedAt: null as number | null,
  isCompleted: false,
})

/** Where the wizard stands. Each move is kept by the main process. */
export function useWizardPosition() {
  const state = reactive(start())

  async function saveState(): Promise<void> {
    if (!bridgeHas('setOnboardingState')) return
    // `isCompleted` is left out, so loading cannot bring it back. The list is spread into a plain
    // array, as structured cloning rejects a reactive proxy.
    const position: OnboardingState = {
      skipped_all: state.isSkippedAll,
      current_step: state.currentStep,
      sub_step: state.subStep,
      register_step: state.registerStep,
      tenant_confirm_sub_step: state.tenantConfirmSubStep,
      skipped_steps: [...state.skippedSteps],
      printer_skipped: state.isPrinterSkipped,
      prompt_dismissed_at: state.promptDismissedAt,
    }
    // A failed save is logged and swallowed: the move still resolves and the page stays on its new
    // position.
    try {
      await bridge.setOnboardingState(position)
    } catch (error) {
      console.error('保存引导状态失败:', error)
    }
  }

  async function loadState(): Promise<void> {
    if (!bridgeHas('getOnboardingState')) return
    try {
      const kept = await bridge.getOnboardingState()
      if (!kept) return
      state.isSkippedAll = kept.skipped_all
      state.isPrinterSkipped = kept.printer_skipped
      state.skippedSteps = kept.skipped_steps || []
      state.currentStep = kept.current_step || 0
      // Any value but 'register' falls back to the login form.
      state.subStep = kept.sub_step === 'register' ? 'register' : 'login'
      state.registerStep = kept.register_step || 0
      state.promptDismissedAt = kept.prompt_dismissed_at || null
      state.tenantConfirmSubStep = kept.tenant_confirm_sub_step === 'select' ? 'select' : 'verify'
    } catch (error) {
      console.error('加载引导状态失败:', error)
    }
  }

  /** Takes a new position and keeps it. */
  const move = (changes: Partial<typeof state>) => {
    Object.assign(state, changes)
    return saveState()
  }

  const setStep = (currentStep: number) => move({ currentStep })
  const setSubStep = (subStep: typeof state.subStep) => move({ subStep })
  const setRegisterStep = (registerStep: number) => move({ registerStep })
  const setTenantConfirmSubStep = (tenantConfirmSubStep: typeof state.tenantConfirmSubStep) =>
    move({ tenantConfirmSubStep })

  async function nextStep(): Promise<void> {
    if (state.currentStep < LAST_STEP) await setStep(state.currentStep + 1)
  }

  const isChoosingCompany = () => state.currentStep === 1 && state.tenantConfirmSubStep === 'select'

  async function prevStep(): Promise<void> {
    // Choosing a company is a stage inside step 1: the first move back leads to 'verify', the next
    // one to step 0.
    if (isChoosingCompany()) await setTenantConfirmSubStep('verify')
    else if (state.currentStep > 0) await setStep(state.currentStep - 1)
  }

  // False at steps 0, 1 and 4, except that step 1 allows it while a company is being chosen.
  const canGoBack = () => isChoosingCompany() || ![0, 1, PRINTER_STEP].includes(state.currentStep)

  // Skipping step 2 twice leaves [2]. The wizard does not advance here.
  const skipStep = (step: number) =>
    move({
      skippedSteps: [...new Set([...state.skippedSteps, step])],
      isPrinterSkipped: state.isPrinterSkipped || step === PRINTER_STEP,
    })

  const startOver = () => void Object.assign(state, start())

  return {
    state,
    move,
    startOver,
    moves: {
      saveState,
      loadState,
      nextStep,
      prevStep,
      setStep,
      setSubStep,
      setRegisterStep,
      setTenantConfirmSubStep,
      canGoBack,
      skipStep,
    },
  }
}

import { defineStore } from 'pinia'
import { computed, reactive, toRefs } from 'vue'
import type { OnboardingState } from '../../src/shared/records/onboarding'
import { bridge } from '../bridge'
import { isTerminalSetUp } from '../shell/set-up-check'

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

/** Where the first-run wizard stands, and whether this terminal still needs it. */
export const useOnboardingStore = defineStore('onboarding', () => {
  const state = reactive(start())

  async function saveState() {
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
    try {
      await bridge.setOnboardingState(position)
    } catch (error) {
      console.error('保存引导状态失败:', error)
    }
  }

  /** Whether this terminal belongs to a store. Never fails: a terminal in doubt gets the wizard. */
  async function checkDeviceBinding(): Promise<boolean> {
    state.isCompleted = await isTerminalSetUp()
    return state.isCompleted
  }

  /** Fails only when the marker of a terminal that is set up cannot be written. */
  async function complete(): Promise<void> {
    state.isCompleted = true
    await saveState()
    await bridge.setOnboardingCompleted()
    try {
      await bridge.clearReinstallMarker()
    } catch (error) {
      console.warn('[Onboarding] 清除重装标记失败:', error)
    }
  }

  /** Back to the first run. */
  function reset() {
    Object.assign(state, start())
    void bridge.clearOnboardingCompleted().catch(() => {})
  }

  return {
    ...toRefs(state),
    shouldShowOnboarding: computed(() => !state.isCompleted),
    saveState,
    checkDeviceBinding,
    complete,
    reset,
  }
})

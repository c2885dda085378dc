import { defineStore } from 'pinia'
import { computed, reactive, toRefs } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import type { OnboardingState } from '../../src/shared/records/onboarding'
import { checkUser } from '../api/merchants'
import type { ErpStore, ErpTenant } from '../api/records'
import { bridge, bridgeHas } from '../bridge'
import { keepRecord, keptRecord, type OnboardingTenantInfo } from '../browser-storage'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { CODE_LENGTH, PHONE_LENGTH } from '../rules'
import { isTerminalSetUp } from '../shell/set-up-check'
import { LAST_STEP, PRINTER_STEP, ruleOf } from './onboarding-rules'

export interface NamedStore {
  store_id: number
  store_name: string
}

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

/** Where the first-run wizard stands, what it has gathered, and whether this terminal still needs it. */
export const useOnboardingStore = defineStore('onboarding', () => {
  const state = reactive({ ...start(), openStoreFromBind: false, noTenantAutoVerify: false })

  const tenantConfirmData = reactive({
    phone: '',
    smsCode: '',
    /** employees' companies included */
    tenants: [] as ErpTenant[],
    selectedTenantId: null as CloudId | null,
    selectedTenantName: '',
    selectedTenantRole: '',
    selectedTenantStores: [] as NamedStore[],
    userId: null as number | null,
    userType: '',
    sourceDevice: 0,
    sourcePlace: 0,
    mobileOccupied: false,
    mobileOccupiedSource: '',
  })

  const storeBindData = reactive({
    username: '',
    /** never written anywhere */
    password: '',
    stores: [] as NamedStore[],
    selectedStoreId: null as number | null,
    selectedStoreName: '',
    needRegisterDevice: false,
  })

  async function saveState(): Promise<void> {
    if (!bridgeHas('setOnboardingState')) return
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

  async function loadState(): Promise<void> {
    if (!bridgeHas('getOnboardingState')) return
    try {
      const kept = await bridge.getOnboardingState()
      if (!kept) return
      state.isSkippedAll = kept.skipped_all
      state.isPrinterSkipped = kept.printer_skipped
      state.skippedSteps = kept.skipped_steps || []
      state.currentStep = kept.current_step || 0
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
    if (isChoosingCompany()) await setTenantConfirmSubStep('verify')
    else if (state.currentStep > 0) await setStep(state.currentStep - 1)
  }

  const canGoBack = () => isChoosingCompany() || ![0, 1, PRINTER_STEP].includes(state.currentStep)

  const canSkipStep = (step: number) => ruleOf(step).canSkip
  const shouldSkipToEnd = (step: number) => ruleOf(step).skipToEnd
  function getSkipWarning(step: number): string | undefined {
    const { skipWarning } = ruleOf(step)
    return skipWarning && t(skipWarning)
  }

  const skipStep = (step: number) =>
    move({
      skippedSteps: [...new Set([...state.skippedSteps, step])],
      isPrinterSkipped: state.isPrinterSkipped || step === PRINTER_STEP,
    })

  /** Whether this terminal belongs to a store. Never fails: a terminal in doubt gets the wizard. */
  async function checkDeviceBinding(): Promise<boolean> {
    state.isCompleted = await isTerminalSetUp()
    return state.isCompleted
  }

  /** Fails only when the marker of a terminal that is set up cannot be written. */
  async function complete(): Promise<void> {
    await move({ isCompleted: true })
    if (bridgeHas('setOnboardingCompleted')) await bridge.setOnboardingCompleted()
    try {
      if (bridgeHas('clearReinstallMarker')) await bridge.clearReinstallMarker()
    } catch (error) {
      console.warn('[Onboarding] 清除重装标记失败:', error)
    }
  }

  /** Back to the first run. */
  function reset() {
    Object.assign(state, start())
    void bridge.clearOnboardingCompleted().catch(() => {})
  }

  /** Asks the cloud whose phone it is, and says itself what is wrong. */
  async function verifyPhoneAndGetTenants(): Promise<
    { ok: true } | { ok: false; noTenant?: true }
  > {
    const { phone, smsCode } = tenantConfirmData
    const missing =
      phone.length !== PHONE_LENGTH
        ? t('login.inputPhone')
        : smsCode.length !== CODE_LENGTH && t('login.inputSmsCode')
    if (missing) {
      toast.warning(missing)
      return { ok: false }
    }
    try {
      const { data = {} } = await checkUser(phone, smsCode)
      Object.assign(tenantConfirmData, {
        tenants: data.erp_tenants ?? [],
        userId: data.user_id ?? null,
        userType: data.user_type ?? '',
        sourceDevice: data.source_device ?? 0,
        sourcePlace: data.source_place ?? 0,
        mobileOccupied: Boolean(data.mobile_occupied),
        mobileOccupiedSource: data.mobile_occupied_source ?? '',
      })
      const isMerchant = tenantConfirmData.tenants.some(({ role }) => role !== 'emp')
      return isMerchant ? { ok: true } : { ok: false, noTenant: true }
    } catch (error) {
      toast.error(reasonOf(error, t('forgotPassword.verifyFailed')))
      return { ok: false }
    }
  }

  /** Records the chosen company and goes on to its stores. */
  async function confirmTenant(): Promise<void> {
    const { tenants, selectedTenantId, phone } = tenantConfirmData
    if (tenants.length && selectedTenantId === null) {
      toast.warning(t('login.selectCompany'))
      return
    }
    const chosen = tenants.find(({ tenant_id }) => String(tenant_id) === String(selectedTenantId))
    if (chosen) {
      tenantConfirmData.selectedTenantName = chosen.fullname || chosen.company_name || ''
      tenantConfirmData.selectedTenantRole = chosen.role ?? ''
      tenantConfirmData.selectedTenantStores = namedStores(chosen.stores)
    }
    keepRecord('onboarding_tenant_info', {
      tenant_id: selectedTenantId as CloudId,
      tenant_name: tenantConfirmData.selectedTenantName,
      role: tenantConfirmData.selectedTenantRole,
      stores: tenantConfirmData.selectedTenantStores,
      phone,
    })
    await nextStep()
  }

  /** Records the chosen store; false when one is still to be chosen. */
  async function confirmStoreBind(): Promise<boolean> {
    const { stores, selectedStoreId, username } = storeBindData
    if (stores.length > 1 && selectedStoreId === null) {
      toast.warning(t('login.tenantRequired'))
      return false
    }
    const chosen = stores.find(({ store_id }) => store_id === selectedStoreId)
    if (chosen) storeBindData.selectedStoreName = chosen.store_name || ''
    keepRecord('onboarding_store_info', {
      store_id: selectedStoreId,
      store_name: storeBindData.selectedStoreName,
      username,
    })
    return true
  }

  const getCurrentTenant = (): Partial<OnboardingTenantInfo> | null =>
    keptRecord('onboarding_tenant_info') ?? null

  return {
    ...toRefs(state),
    tenantConfirmData,
    storeBindData,
    shouldShowOnboarding: computed(() => !state.isCompleted),
    saveState,
    loadState,
    nextStep,
    prevStep,
    setStep,
    setSubStep,
    setRegisterStep,
    setTenantConfirmSubStep,
    canGoBack,
    canSkipStep,
    getSkipWarning,
    shouldSkipToEnd,
    skipStep,
    checkDeviceBinding,
    complete,
    reset,
    verifyPhoneAndGetTenants,
    confirmTenant,
    confirmStoreBind,
    getCurrentTenant,
  }
})

/** The cloud's stores in one form; entries without an id or a name say nothing. */
export const namedStores = (stores: ErpTenant['stores'] = []): NamedStore[] =>
  Object.values(stores)
    .map(({ store_id, id, store_name, name }: ErpStore) => ({
      store_id: Number(store_id || id || 0),
      store_name: store_name || name || '',
    }))
    .filter(({ store_id, store_name }) => store_id > 0 && store_name)

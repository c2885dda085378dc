/*
 * Joins the wizard's position with what its steps gather, as one Pinia store.
 * `verifyPhoneAndGetTenants` fills `tenantConfirmData` from the cloud; `confirmTenant` then reads
 * the selection there, records the company in browser storage and moves on. `confirmStoreBind`
 * does the same for `storeBindData`, but leaves the move to its caller. `isCompleted` decides
 * whether the wizard shows, and is set by the terminal check or by `complete`.
 */
import { defineStore } from 'pinia'
import { computed, reactive, toRefs } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import { checkUser } from '../api/merchants'
import type { ErpStore, ErpTenant } from '../api/records'
import { bridge, bridgeHas } from '../bridge'
import { keepRecord, keptRecord, type OnboardingTenantInfo } from '../browser-storage'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { isOn } from '../is-on'
import { CODE_LENGTH, PHONE_LENGTH } from '../rules'
import { isTerminalSetUp } from '../shell/set-up-check'
import { accepted } from '../store-opening/accepted'
import { useWizardPosition } from './onboarding-position'
import { ruleOf } from './onboarding-rules'

/**
 * As made by `namedStores`, the id is above 0 and the name is not empty.
 */
export interface NamedStore {
  store_id: number
  store_name: string
}

/** Where the first-run wizard stands, what it has gathered, and whether this terminal still needs it. */
export const useOnboardingStore = defineStore('onboarding', () => {
  const { state, move, startOver, moves } = useWizardPosition()
  /** why the registration was opened */
  const reasons = reactive({ openStoreFromBind: false, noTenantAutoVerify: false })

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

  const canSkipStep = (step: number) => ruleOf(step).canSkip
  const shouldSkipToEnd = (step: number) => ruleOf(step).skipToEnd
  // Undefined for a step without a warning, which is each one except 2 and 4.
  function getSkipWarning(step: number): string | undefined {
    const { skipWarning } = ruleOf(step)
    return skipWarning && t(skipWarning)
  }

  /** Whether this terminal belongs to a store. Never fails: a terminal in doubt gets the wizard. */
  async function checkDeviceBinding(): Promise<boolean> {
    state.isCompleted = await isTerminalSetUp()
    return state.isCompleted
  }

  /** Fails only when the marker of a terminal that is set up cannot be written. */
  async function complete(): Promise<void> {
    // Hides the wizard before the marker is written, so it stays hidden in this session even if
    // the marker fails. `move` itself does not reject, because `saveState` catches its errors.
    await move({ isCompleted: true })
    if (bridgeHas('setOnboardingCompleted')) await bridge.setOnboardingCompleted()
    // The end of the wizard does not depend on this marker, so a failure is only logged.
    try {
      if (bridgeHas('clearReinstallMarker')) await bridge.clearReinstallMarker()
    } catch (error) {
      console.warn('[Onboarding] 清除重装标记失败:', error)
    }
  }

  /** Back to the first run. */
  function reset() {
    // The position kept by the main process is not overwritten here; a later `loadState` brings it
    // back.
    startOver()
    void bridge.clearOnboardingCompleted().catch(() => {})
  }

  /** Asks the cloud whose phone it is, and says itself what is wrong. */
  async function verifyPhoneAndGetTenants(): Promise<
    { ok: true } | { ok: false; noTenant?: true }
  > {
    const { phone, smsCode } = tenantConfirmData
    // The phone is looked at first, so one warning shows at a time: with both too short, it asks
    // for the phone. When both lengths fit, the value is false. Only lengths are compared, not
    // digits.
    const missing =
      phone.length !== PHONE_LENGTH
        ? t('login.inputPhone')
        : smsCode.length !== CODE_LENGTH && t('login.inputSmsCode')
    if (missing) {
      toast.warning(missing)
      return { ok: false }
    }
    try {
      const reply = await checkUser(phone, smsCode)
      // A refusal, or an answer that says neither yes nor no, throws here and ends in the toast
      // below. An accepted answer with null data becomes an empty object, and so a phone without
      // companies.
      const data = accepted(reply, t('forgotPassword.verifyFailed')).data ?? {}
      // Each of these fields has a fallback, so a second check does not keep them from the phone
      // checked before.
      Object.assign(tenantConfirmData, {
        tenants: data.erp_tenants ?? [],
        userId: data.user_id ?? null,
        userType: data.user_type ?? '',
        sourceDevice: data.source_device ?? 0,
        sourcePlace: data.source_place ?? 0,
        mobileOccupied: isOn(data.mobile_occupied),
        mobileOccupiedSource: data.mobile_occupied_source ?? '',
      })
      // One company with a role other than 'emp' is enough: 'emp' and 'boss' give ok, 'emp' alone
      // or an empty list gives `noTenant`. A missing role counts as an owner's.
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
    // A choice is demanded only when there is something to choose from.
    if (tenants.length && selectedTenantId === null) {
      toast.warning(t('login.selectCompany'))
      return
    }
    // Ids may be numbers or texts, so both sides are compared as texts: '12' finds 12.
    const chosen = tenants.find(({ tenant_id }) => String(tenant_id) === String(selectedTenantId))
    if (chosen) {
      tenantConfirmData.selectedTenantName = chosen.fullname || chosen.company_name || ''
      tenantConfirmData.selectedTenantRole = chosen.role ?? ''
      tenantConfirmData.selectedTenantStores = namedStores(chosen.stores)
    }
    // Recorded before the move, so that `getCurrentTenant` can already answer in the next step.
    keepRecord('onboarding_tenant_info', {
      tenant_id: selectedTenantId as CloudId,
      tenant_name: tenantConfirmData.selectedTenantName,
      role: tenantConfirmData.selectedTenantRole,
      stores: tenantConfirmData.selectedTenantStores,
      phone,
    })
    await moves.nextStep()
  }

  /** Records the chosen store; false when one is still to be chosen. */
  async function confirmStoreBind(): Promise<boolean> {
    const { stores, selectedStoreId, username } = storeBindData
    // With a single store or none, no choice is demanded, and the record may then hold a null id.
    if (stores.length > 1 && selectedStoreId === null) {
      toast.warning(t('login.tenantRequired'))
      return false
    }
    // Strict comparison is enough here, since store ids are numbers on both sides.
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

  // `toRefs` keeps the exposed fields tied to the reactive objects; spreading those directly would
  // hand out copies that no longer follow a move.
  return {
    ...toRefs(state),
    ...toRefs(reasons),
    ...moves,
    tenantConfirmData,
    storeBindData,
    shouldShowOnboarding: computed(() => !state.isCompleted),
    canSkipStep,
    getSkipWarning,
    shouldSkipToEnd,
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
export const namedStores = (stores: ErpTenant['stores'] | null): NamedStore[] =>
  Object.values(stores ?? {})
    .map(({ store_id, id, store_name, name }: ErpStore) => ({
      store_id: Number(store_id || id || 0),
      store_name: String(store_name || name || ''),
    }))
    .filter(({ store_id, store_name }) => store_id > 0 && store_name)

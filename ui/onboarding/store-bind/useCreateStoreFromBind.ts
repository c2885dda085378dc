/*
 * Takes a typed store name through checks, a confirmation and the opening request, then puts the
 * new store's ids and account into the shared onboarding state. The action leaves its result in
 * openStoreResult, which turns showStoreCreating on. Once the view reports ready, that result
 * becomes an account, is written to tenantConfirmData and storeBindData, and goes to
 * onOpenStoreDirect. useDeviceStep reads the same state when it signs in.
 */
import { computed, ref, watch } from 'vue'
import { type ActionGroup, useAction } from '../../actions'
import { getErpStores } from '../../api/merchants'
import type { ErpTenant } from '../../api/records'
import { mayHaveWorked } from '../../api/request-error'
import { keepRecord } from '../../browser-storage'
import { confirmed, reasonOf, toast } from '../../feedback'
import { t } from '../../i18n'
import { adminOf } from '../../store-opening/admin-account'
import { useApiAgent } from '../../store-opening/api-agent'
import {
  buildOpenStoreParams,
  type OpenedStore,
  openedStore,
  sendOpening,
  speakForStore,
} from '../../store-opening/open-store'
import { storeNameComplaint } from '../../store-opening/store-name'
import { useOnboardingStore } from '../../stores/onboarding'
import type { NewStoreAccount } from '../new-store-account'
import { confirmedTenant } from './confirmed-tenant'

/** Opens one more store of the confirmed company, and hands its account to the wizard. */
export function useCreateStoreFromBind(
  actions: ActionGroup,
  onOpenStoreDirect: (account: NewStoreAccount) => void,
  /** looks for a store among those of the company, and chooses it */
  chooseNamed: (name: string) => Promise<boolean> = async () => false,
) {
  // Both objects are shared with the other steps. Change them in place: replacing one in the store
  // would leave this reference pointing at the old object.
  const { tenantConfirmData, storeBindData } = useOnboardingStore()
  const { agent, fetchApiAgent } = useApiAgent()

  const newStoreName = ref('')
  const createNameError = ref('')
  const isOpeningStore = ref(false)
  /** the store that is being made */
  const openStoreResult = ref<OpenedStore>()
  watch(newStoreName, () => {
    createNameError.value = ''
  })

  /** Names of stores that were sent off, and nobody knows what became of them: they may be there. */
  const unsure = new Set<string>()

  const open = useAction(async () => {
    const tenant = confirmedTenant()
    const name = newStoreName.value.trim()
    if (tenant.id <= 0) {
      toast.warning(t('login.tenantRequired'))
      return
    }
    createNameError.value = storeNameComplaint(name)
    if (createNameError.value) {
      toast.warning(createNameError.value)
      return
    }
    if (!tenant.phone) {
      toast.error(t('onboarding.openStoreFailed'))
      return
    }
    // Asked only once the input has passed, and before isOpeningStore rises, so a refusal leaves
    // no state to undo.
    if (!(await isSure(name))) return
    isOpeningStore.value = true
    try {
      // A name whose earlier request ended unclear is first looked up among the existing stores.
      // If it is found, that store is chosen and nothing is opened. If the lookup itself throws,
      // the catch below ends the attempt, so a second store of that name is not opened blindly.
      if (unsure.has(name) && (await chooseNamed(name))) toast.success(t('register.storeCreated'))
      else openStoreResult.value = await openStoreOf(tenant, name)
    } catch (error) {
      // Failures that mayHaveWorked rules out leave the name unmarked, so the next try opens the
      // store without a lookup.
      if (mayHaveWorked(error)) unsure.add(name)
      toast.error(reasonOf(error, t('onboarding.openStoreFailed')))
    } finally {
      isOpeningStore.value = false
    }
  }, actions)

  async function openStoreOf(tenant: ReturnType<typeof confirmedTenant>, storeName: string) {
    const { smsCode, userType, userId } = tenantConfirmData
    // Has to come before the request is built, because storeParams and the address for sendOpening
    // are both read from agent.
    if (!agent.apiAgentBaseUrl) await fetchApiAgent(userId)
    const subdomain = await domainOf(tenant.id)
    const request = buildOpenStoreParams(
      { phone: tenant.phone, smsCode, userType: userType || 'old' },
      'reuse_erp',
      { companyName: tenant.name, storeName, erpTenantId: tenant.id, subdomain },
      agent.storeParams,
    )
    const result = await sendOpening(request, agent, t('onboarding.openStoreFailed'))
    // Brings the answer into one form. The company falls back from tenant_id to id to the
    // confirmed company. A store_id of 7 becomes [7], [7, 8] stays as it is, and a missing one
    // becomes an empty list.
    const store = openedStore(
      {
        ...result,
        tenant_id: result.tenant_id || result.id || tenant.id,
        store_id: [result.store_id ?? []].flat(),
      },
      subdomain,
    )
    // An answer without a store id counts as a failure, although the request itself went through.
    // The error is shown by the catch in open, and speakForStore is not reached.
    if (!store.tenantId || !store.storeIds[0]) throw new Error(t('onboarding.openStoreFailed'))
    speakForStore(store)
    return store
  }

  // Prefers the domain from a freshly read list, then the one in tenantConfirmData, then an empty
  // string. A failed read is swallowed, so it cannot stop the opening. Ids are compared as
  // strings, so 12 matches "12".
  async function domainOf(tenantId: number): Promise<string> {
    const { userId, tenants } = tenantConfirmData
    const inList = (list: ErpTenant[] = []) =>
      list.find(({ tenant_id }) => String(tenant_id) === String(tenantId))?.domain
    const asked = userId ? await getErpStores(userId).catch(() => undefined) : undefined
    return inList(asked?.data?.erp_tenants) || inList(tenants) || ''
  }

  // Does nothing until open has stored a result. The store's name is taken from the input field as
  // it stands now, not from the answer.
  function handleStoreCreatingReady() {
    const store = openStoreResult.value
    if (!store) return
    handleStoreCreatingGoToDevice({
      tenant_id: store.tenantId,
      tenant_name: confirmedTenant().name,
      store_id: store.storeIds[0] ?? 0,
      store_name: newStoreName.value.trim(),
      ...adminOf(store),
    })
  }

  function handleStoreCreatingGoToDevice(account: NewStoreAccount) {
    const { tenant_id, tenant_name, store_id, store_name, username, password } = account
    const { phone } = confirmedTenant()
    // Clearing the result also turns showStoreCreating off.
    openStoreResult.value = undefined
    tenantConfirmData.selectedTenantId = tenant_id
    tenantConfirmData.selectedTenantName = tenant_name
    keepRecord('onboarding_tenant_info', { tenant_id, tenant_name, phone })
    // needRegisterDevice makes the device step send confirm_register with its login. The password
    // goes into this state only; the record kept below holds the username without it.
    Object.assign(storeBindData, {
      selectedStoreId: store_id,
      selectedStoreName: store_name,
      username,
      password,
      needRegisterDevice: true,
    })
    keepRecord('onboarding_store_info', { store_id, store_name, username })
    onOpenStoreDirect(account)
  }

  return {
    newStoreName,
    createNameError,
    isOpeningStore,
    openStoreResult,
    showStoreCreating: computed(() => openStoreResult.value !== undefined),
    agent,
    open,
    handleStoreCreatingReady,
    handleStoreCreatingGoToDevice,
  }
}

const isSure = (name: string) =>
  confirmed({
    type: 'warning',
    title: t('onboarding.confirmNewStoreTitle'),
    text: t('onboarding.confirmNewStore', { name }),
    yes: t('onboarding.confirmNewStoreBtn'),
  })

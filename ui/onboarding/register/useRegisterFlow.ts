/*
 * Opens a store from the registration form and passes the result on to the wizard. The submission
 * calls back once the store exists; that fills the shared created state and moves the wizard to
 * CREATING. From there the page reports that the store is ready, or goes on to the device step
 * with the ids and account drawn from the same state.
 */
import { reactive } from 'vue'
import type { ActionGroup } from '../../actions'
import type { OpenStoreRequest } from '../../api/records'
import { toast } from '../../feedback'
import { t } from '../../i18n'
import { adminOf } from '../../store-opening/admin-account'
import type { OpenedStore } from '../../store-opening/open-store'
import type { useMerchant } from '../../store-opening/useMerchant'
import { type FormBridge, useOpenStoreSubmit } from '../../store-opening/useOpenStoreSubmit'
import { useOnboardingStore } from '../../stores/onboarding'
import type { NewStoreAccount } from '../new-store-account'
import { CREATING } from './stages'

/**
 * What the flow needs from its page; the form is a function because it can be null while the form
 * is not shown.
 */
interface Surroundings extends Pick<ReturnType<typeof useMerchant>, 'agent' | 'opener'> {
  form: () => FormBridge | null
  actions: ActionGroup
  onRegistered: (store: NewStoreNames) => void
  onGoToDeviceStep: (account: NewStoreAccount) => void
}
export interface NewStoreNames {
  store_name: string
  company_name: string
  username: string
  password: string
}

/** Opens the merchant's store, and hands its account to the wizard. */
export function useRegisterFlow(around: Surroundings) {
  const { agent, opener, form, actions } = around
  const onboarding = useOnboardingStore()
  // Ids and account come from the cloud's answer in store, the names from what was asked for.
  const created = reactive({
    store: undefined as OpenedStore | undefined,
    storeName: '',
    companyName: '',
    isReady: false,
  })

  const submission = useOpenStoreSubmit({
    form,
    opener,
    agent,
    group: actions,
    async onStoreCreated(store: OpenedStore, { company, stores: [asked] }: OpenStoreRequest) {
      // Filled before the step changes, so the page shown at CREATING finds its names. Only the
      // first store asked for is used.
      Object.assign(created, { store, companyName: company, storeName: asked?.store_name ?? '' })
      await onboarding.setRegisterStep(CREATING)
    },
  })

  // Called before a store exists, adminOf gets an empty object. A store without a name takes the
  // translated default.
  const names = () => ({
    store_name: created.storeName || t('register.defaultStoreAlias'),
    ...adminOf(created.store ?? {}),
  })

  function handleStoreReady() {
    created.isReady = true
    around.onRegistered({ ...names(), company_name: created.companyName })
  }

  function handleGoToDeviceStep() {
    const { tenantId, storeIds } = created.store ?? {}
    // Only the first store goes on to the device step. A missing or zero id for company or store
    // stops here with a warning, as a terminal cannot be bound without both.
    const [store_id] = storeIds ?? []
    if (!tenantId || !store_id) {
      toast.warning(t('register.openInfoIncomplete'))
      return
    }
    const ids = { tenant_id: tenantId, store_id }
    around.onGoToDeviceStep({ ...ids, ...names(), tenant_name: created.companyName })
  }

  return { created, ...submission, handleStoreReady, handleGoToDeviceStep }
}

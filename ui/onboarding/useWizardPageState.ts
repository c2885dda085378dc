import { ref } from 'vue'
import { keepRecord } from '../browser-storage'
import { useOnboardingStore } from '../stores/onboarding'
import { DEVICE_STEP } from '../stores/onboarding-rules'
import type { NewStoreAccount } from './new-store-account'

export interface RegisterData {
  store_name: string
  company_name: string
  /** signs this terminal in when its store was opened here */
  username: string
  password: string
  /** the store is one that the merchant had; else it was opened in the wizard */
  fromLogin: boolean
}

/** What the steps hand to each other. */
export function useWizardPageState() {
  const onboarding = useOnboardingStore()
  const { tenantConfirmData, storeBindData } = onboarding
  const registerData = ref<RegisterData>({
    store_name: '',
    company_name: '',
    username: '',
    password: '',
    fromLogin: false,
  })
  const take = (changes: Partial<RegisterData>) => void Object.assign(registerData.value, changes)

  async function handleTenantConfirmNext() {
    take({ fromLogin: true })
    await onboarding.confirmTenant()
  }

  /** With the reason "no-tenant" the phone and code that were just checked are checked there at once. */
  async function handleShowRegister(reason?: 'no-tenant') {
    take({ fromLogin: false })
    onboarding.noTenantAutoVerify = reason === 'no-tenant'
    onboarding.openStoreFromBind = false
    await onboarding.setRegisterStep(0)
    await onboarding.setSubStep('register')
  }

  const handleRegisterSuccess = ({
    store_name,
    company_name = '',
    username,
    password,
  }: Omit<RegisterData, 'fromLogin' | 'company_name'> & { company_name?: string }) =>
    take({ store_name, company_name, username, password, fromLogin: false })

  function handleGoToDeviceStep(account: NewStoreAccount) {
    const { tenant_id, tenant_name, store_id, store_name, username, password } = account
    tenantConfirmData.selectedTenantId = tenant_id
    tenantConfirmData.selectedTenantName = tenant_name
    const phone = registerData.value.username
    keepRecord('onboarding_tenant_info', { tenant_id, tenant_name, phone })
    Object.assign(storeBindData, {
      selectedStoreId: store_id,
      selectedStoreName: store_name,
      username,
      password,
      needRegisterDevice: true,
    })
    keepRecord('onboarding_store_info', { store_id, store_name, username })
    take({ fromLogin: false })
    void onboarding.setStep(DEVICE_STEP)
  }

  async function handleStoreBindNext() {
    take({
      store_name: storeBindData.selectedStoreName,
      company_name: tenantConfirmData.selectedTenantName,
      fromLogin: true,
    })
    await onboarding.setStep(DEVICE_STEP)
  }

  function handleOpenStoreDirect(account: NewStoreAccount) {
    const { store_name, tenant_name: company_name, username, password } = account
    take({ store_name, company_name, username, password, fromLogin: false })
    handleGoToDeviceStep(account)
  }

  return {
    registerData,
    handleTenantConfirmNext,
    handleShowRegister,
    handleRegisterSuccess,
    handleGoToDeviceStep,
    handleStoreBindNext,
    handleOpenStoreDirect,
  }
}

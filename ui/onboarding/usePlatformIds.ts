import { watch } from 'vue'
import { resolveQvdIds } from '../api/account'
import { contentOf } from '../api/sign-in'
import {
  keepRecord,
  keptRecord,
  type OnboardingStoreInfo,
  type OnboardingTenantInfo,
} from '../browser-storage'
import { useOnboardingStore } from '../stores/onboarding'
import { DEVICE_STEP } from '../stores/onboarding-rules'

/**
 * The merchants' side and the printing platform number companies and stores each in their own way, with
 * the same numbers for others. From the device step on the platform's count, before it the merchants'.
 */
export function usePlatformIds() {
  const onboarding = useOnboardingStore()
  const { tenantConfirmData, storeBindData } = onboarding
  let running: Promise<void> | undefined
  let isLeft = false

  const current = () => ({
    tenantId:
      Number(tenantConfirmData.selectedTenantId || onboarding.getCurrentTenant()?.tenant_id) || 0,
    storeId: Number(storeBindData.selectedStoreId) || 0,
  })

  /** Whoever asks during a conversion joins it. Never fails: unconverted ids may still do. */
  function resolve(): Promise<void> {
    running ??= convert().finally(() => {
      running = undefined
    })
    return running
  }

  async function convert() {
    const { tenantId, storeId } = current()
    if (tenantId <= 0 && storeId <= 0) return
    try {
      const found = contentOf(await resolveQvdIds(tenantId, storeId))
      if (isLeft) return
      const tenant = Number(found.qvd_tenant_id)
      const store = Number(found.qvd_store_id)
      // The company by the one count and the store by the other would name another store.
      if (tenant > 0 && tenant !== tenantId && storeId > 0 && !(store > 0)) {
        throw new Error('the store is not known there yet')
      }
      if (tenant > 0 && tenant !== tenantId) takeTenant(tenant)
      if (store > 0 && store !== storeId) takeStore(storeId, store)
    } catch (error) {
      console.warn('[DeviceStep] ID 换算失败，登录将使用原值:', error)
    }
  }

  const merchants = {
    tenantId: tenantConfirmData.selectedTenantId,
    storeId: storeBindData.selectedStoreId,
    stores: storeBindData.stores,
    tenantInfo: keptRecord('onboarding_tenant_info'),
    storeInfo: keptRecord('onboarding_store_info'),
  }

  function takeTenant(tenant_id: number) {
    tenantConfirmData.selectedTenantId = tenant_id
    const kept = keptRecord('onboarding_tenant_info') as OnboardingTenantInfo
    keepRecord('onboarding_tenant_info', { ...kept, tenant_id })
  }

  function takeStore(before: number, store_id: number) {
    storeBindData.selectedStoreId = store_id
    // Another store of the list may have this number there.
    storeBindData.stores = storeBindData.stores
      .filter((store) => store.store_id === before)
      .map((store) => ({ ...store, store_id }))
    const kept = keptRecord('onboarding_store_info') as OnboardingStoreInfo
    keepRecord('onboarding_store_info', { ...kept, store_id })
  }

  // Before anything of the earlier step is shown: it would ask for the stores of another company.
  watch(
    () => onboarding.currentStep,
    (step) => {
      if (step >= DEVICE_STEP) return
      isLeft = true
      const { tenantId, storeId, stores, tenantInfo, storeInfo } = merchants
      tenantConfirmData.selectedTenantId = tenantId
      Object.assign(storeBindData, { selectedStoreId: storeId, stores })
      if (tenantInfo) keepRecord('onboarding_tenant_info', tenantInfo as OnboardingTenantInfo)
      if (storeInfo) keepRecord('onboarding_store_info', storeInfo as OnboardingStoreInfo)
    },
    { flush: 'sync' },
  )

  return { current, resolve }
}

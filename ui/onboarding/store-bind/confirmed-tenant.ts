import { useOnboardingStore } from '../../stores/onboarding'

/** The company that was confirmed by phone; what the wizard no longer holds was kept by the browser. */
export function confirmedTenant() {
  const { tenantConfirmData: chosen, getCurrentTenant } = useOnboardingStore()
  const kept = getCurrentTenant() ?? {}
  return {
    id: Number(chosen.selectedTenantId || kept.tenant_id) || 0,
    name: chosen.selectedTenantName || kept.tenant_name || '',
    role: chosen.selectedTenantRole || kept.role || '',
    stores: chosen.selectedTenantStores.length ? chosen.selectedTenantStores : (kept.stores ?? []),
    phone: chosen.phone || kept.phone || '',
  }
}

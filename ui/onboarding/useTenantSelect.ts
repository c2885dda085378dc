import { computed, watch } from 'vue'
import { useOnboardingStore } from '../stores/onboarding'

/** The companies that a merchant can choose from; those that he only works for are not his to choose. */
export function useTenantSelect() {
  const { tenantConfirmData } = useOnboardingStore()
  const tenants = computed(() => tenantConfirmData.tenants.filter(({ role }) => role !== 'emp'))

  /** -1 while none is chosen. The cloud's ids are numbers here and texts there. */
  const selectedTenantIndex = computed({
    get: () =>
      tenants.value.findIndex(
        ({ tenant_id }) => String(tenant_id) === String(tenantConfirmData.selectedTenantId),
      ),
    set: (index) => {
      tenantConfirmData.selectedTenantId = tenants.value[index]?.tenant_id ?? null
    },
  })
  const canConfirmTenant = computed(() => selectedTenantIndex.value !== -1)

  // Each showing begins with the first company; a new list keeps a choice that it still holds.
  if (tenants.value.length) selectedTenantIndex.value = 0
  watch(tenants, () => {
    if (selectedTenantIndex.value === -1) selectedTenantIndex.value = 0
  })

  return { tenants, selectedTenantIndex, canConfirmTenant }
}

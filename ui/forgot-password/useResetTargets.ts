import { computed, onUnmounted, reactive, ref } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import { newestOnly } from '../actions'
import { queryResetTargets } from '../api/password-reset'
import type { ResetTarget } from '../api/records'
import { keptRecord } from '../browser-storage'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { type DeviceBoundTenant, readBoundTenant } from '../login/useDeviceBoundTenant'
import { PHONE } from '../rules'

const isSame = (one: unknown, other: unknown) => String(one) === String(other)

/** Which store accounts a phone can give a new password, and which of them is meant. */
export function useResetTargets() {
  const targets = reactive({
    resetTargets: [] as ResetTarget[],
    selectedTenantId: undefined as CloudId | undefined,
    selectedStoreId: undefined as CloudId | undefined,
    queryLoading: false,
  })
  const deviceBoundTenant = ref<DeviceBoundTenant | null>(null)
  const question = newestOnly()
  // Or its news would stand on another page.
  onUnmounted(question)

  const chosenTarget = computed(() => {
    const { resetTargets, selectedTenantId } = targets
    if (resetTargets.length === 1) return resetTargets[0]
    return resetTargets.find(({ tenant_id }) => isSame(tenant_id, selectedTenantId))
  })
  const currentStoreOptions = computed(() => chosenTarget.value?.stores ?? [])

  const showCompanySelect = computed(() => {
    if (deviceBoundTenant.value?.tenantId) return false
    const { length } = targets.resetTargets
    return length > 1 || (length === 1 && currentStoreOptions.value.length > 1)
  })

  /** The company whose account is about to get a new password; empty when that is open. */
  const lockedCompany = computed(() => {
    const named = chosenTarget.value ?? targets.resetTargets[0]
    return named ? (named.tenant_name ?? '') : (deviceBoundTenant.value?.companyName ?? '')
  })

  async function loadDeviceBoundTenant() {
    deviceBoundTenant.value = await readBoundTenant().catch(() => null)
  }

  /** Whatever a question still brings belongs to another number, or to nobody. */
  function forgetTargets() {
    question()
    choose([])
    targets.queryLoading = false
  }

  /** Company and store always belong to what was found. */
  function choose(found: ResetTarget[], tenantId?: CloudId, storeId?: CloudId) {
    const tenant = found.find(({ tenant_id }) => isSame(tenant_id, tenantId)) ?? found[0]
    const store = tenant?.stores?.find(({ id }) => isSame(id, storeId)) ?? tenant?.stores?.[0]
    targets.resetTargets = found
    targets.selectedTenantId = tenant?.tenant_id
    targets.selectedStoreId = store?.id
  }
  const selectTenant = (tenantId: CloudId) => choose(targets.resetTargets, tenantId)

  async function queryResetTargetsData(phone: string) {
    if (!PHONE.test(phone.trim())) return
    const isNewest = question()
    targets.queryLoading = true
    try {
      const bound = deviceBoundTenant.value?.tenantId
      const device = String(keptRecord('terminalInfo')?.device_unique_id ?? '')
      const { data } = await queryResetTargets(phone.trim(), bound, device)
      if (!isNewest()) return
      const found = (data?.targets ?? []).filter(
        ({ tenant_id }) => !bound || isSame(tenant_id, bound),
      )
      const auto = data?.auto_select
      console.log('[忘记密码]', {
        device,
        found,
        auto,
        targets: found.length,
        stores: found[0]?.stores?.length ?? 0,
      })
      choose(
        found,
        auto?.tenant_id ?? targets.selectedTenantId,
        auto?.store_id ?? targets.selectedStoreId,
      )
      if (!found.length) toast.error(t('forgotPassword.accountNotFound'))
      else if (auto) {
        const { tenant_name: tenantName = '', store_name: storeName = '' } = auto
        toast.success(t('forgotPassword.autoMatched', { tenantName, storeName }))
      }
    } catch (error) {
      if (isNewest()) toast.error(reasonOf(error, t('forgotPassword.queryFailed')))
    } finally {
      if (isNewest()) targets.queryLoading = false
    }
  }

  return {
    targets,
    currentStoreOptions,
    showCompanySelect,
    lockedCompany,
    deviceBoundTenant,
    loadDeviceBoundTenant,
    forgetTargets,
    selectTenant,
    queryResetTargetsData,
  }
}
export type ResetTargets = ReturnType<typeof useResetTargets>

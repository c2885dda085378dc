/*
 * Finds the company and store of the terminal by asking the cloud with the device id. When that
 * fails or names neither, the company noted in browser storage takes their place. The ref stays
 * null until then.
 */
import { ref } from 'vue'
import { getFileConfig } from '../api/terminal'
import { askDeviceId } from '../bridge'
import { keptRecord } from '../browser-storage'

/** The company that this terminal belongs to; ids are absent when unknown. */
export interface DeviceBoundTenant {
  companyName: string
  storeName: string
  tenantId?: number
  storeId?: number
}

export function useDeviceBoundTenant() {
  const deviceBoundTenant = ref<DeviceBoundTenant | null>(null)

  /** Never fails. */
  async function loadDeviceBoundTenant() {
    deviceBoundTenant.value = (await readBoundTenant().catch(() => null)) ?? fromWizard()
  }

  return { deviceBoundTenant, loadDeviceBoundTenant }
}

/** Asks the cloud; nothing for a terminal that belongs to no store. */
export async function readBoundTenant(): Promise<DeviceBoundTenant | null> {
  const device = await askDeviceId()
  if (!device) return null
  const { data } = await getFileConfig(device)
  const { company_name = '', store_name = '', tenant_id, store_id } = data ?? {}
  if (!company_name && !store_name) return null
  // Ids may come as text, and zero or an unreadable one becomes undefined: "7" gives 7, "0" gives
  // none.
  return {
    companyName: company_name,
    storeName: store_name,
    tenantId: Number(tenant_id) || undefined,
    storeId: Number(store_id) || undefined,
  }
}

function fromWizard(): DeviceBoundTenant | null {
  const { tenant_id, tenant_name = '' } = keptRecord('onboarding_tenant_info') ?? {}
  // A missing id turns into NaN, which fails the comparison below and so gives null.
  const tenantId = Number(tenant_id)
  return tenantId > 0 ? { companyName: tenant_name, storeName: '', tenantId } : null
}

/*
 * Asks the bridge for the device id, reads the configuration of that device and fills the reactive
 * binding only from an answer with both ids and a name; otherwise it awaits notBound, and an error
 * is logged with the binding left as it was.
 */
import { nextTick, reactive } from 'vue'
import { getFileConfig } from '../api/terminal'
import { askDeviceId } from '../bridge'

/** The store that the cloud still counts this terminal to; the ids are 0 until it is found. */
export function useReinstallBinding(notBound: () => Promise<void>, hideAppLoading: () => void) {
  const binding = reactive({
    company: '',
    store: '',
    boundTenantId: 0,
    boundStoreId: 0,
    hasExistingConfig: false,
  })

  async function findBinding() {
    await nextTick()
    hideAppLoading()
    try {
      const device = await askDeviceId()
      const { data } = device ? await getFileConfig(device) : {}
      const company = data?.company_name ?? ''
      const store = data?.store_name ?? ''
      // A missing or unreadable id becomes 0, so tenant '1001' with store '' gives 1001 and 0 and
      // counts as not bound.
      const boundTenantId = Number(data?.tenant_id) || 0
      const boundStoreId = Number(data?.store_id) || 0
      if (boundTenantId > 0 && boundStoreId > 0 && (company || store)) {
        Object.assign(binding, { company, store, boundTenantId, boundStoreId })
        binding.hasExistingConfig = true
        return
      }
      console.warn('[ReinstallChoice] this terminal belongs to no store')
      await notBound()
    } catch (error) {
      console.warn('[ReinstallChoice] the store of this terminal cannot be read:', error)
    }
  }

  return { binding, findBinding }
}
export type ReinstallBinding = ReturnType<typeof useReinstallBinding>['binding']

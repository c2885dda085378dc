import { getAdminDomain } from '../api/account'
import { contentOf } from '../api/sign-in'
import { keptRecord } from '../browser-storage'
import { toast } from '../feedback'
import { t } from '../i18n'
import { openAddress } from '../open-address'

/** Where the administration sets the store's hours. */
const STORE_PAGE = `redirect=${encodeURIComponent('/system/store')}`

/** Opens the store's administration in the system's browser, logged in. */
export async function openStoreAdministration() {
  try {
    const reply = await getAdminDomain(keptRecord('terminalInfo')?.store_id)
    const address = contentOf(reply).autoLoginUrl
    if (!address) return toast.warning(t('support.adminUrlEmpty'))
    const page = `${address}${address.includes('?') ? '&' : '?'}${STORE_PAGE}`
    await openAddress(page)
  } catch (error) {
    console.error('[Settings] the administration cannot be opened:', error)
    toast.warning(t('support.adminUrlEmpty'))
  }
}

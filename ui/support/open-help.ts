import deployment from '../../deployment.json'
import { bridge, bridgeHas } from '../bridge'
import { toast } from '../feedback'
import { t } from '../i18n'
import { openAddress } from '../open-address'

const MANUAL = `${deployment.releasePlatform}/site/manual`

export async function openManual() {
  try {
    if (bridgeHas('openManualWindow')) return await bridge.openManualWindow()
  } catch (error) {
    console.error('[Support] the manual has no window:', error)
  }
  window.open(MANUAL)
}

/** The website on which merchants look after their stores. */
export async function openMerchantSite() {
  try {
    const { getWebsiteDomain } = await import('../api/merchants')
    const reply = await getWebsiteDomain()
    const { website_domain } = reply as { website_domain?: string }
    const address = reply.data?.website_domain || website_domain
    if (address) return await openAddress(address)
  } catch (error) {
    console.error('[Support] the merchants’ website cannot be opened:', error)
  }
  toast.warning(t('support.adminUrlEmpty'))
}

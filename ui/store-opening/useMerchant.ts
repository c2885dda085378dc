import { reactive } from 'vue'
import { checkUser, getErpStores, registerComUser } from '../api/merchants'
import type { ErpTenant } from '../api/records'
import { keepText } from '../browser-storage'
import { toast } from '../feedback'
import { t } from '../i18n'
import { isOn } from '../is-on'
import { accepted } from './accepted'
import { useApiAgent } from './api-agent'
import type { Opener, OpeningChoice } from './open-store'

/** What the merchant has typed; the code serves for all that follows, too. */
export interface PhoneForm {
  phone: string
  verifyCode: string
}

/**
 * Who somebody is by his phone, and his account, which he gets where he has none. Once `isWanted` denies it,
 * a late answer logs nobody in. A page that begins anew hands over what it knows of the agent.
 */
export function useMerchant(
  phoneForm: PhoneForm,
  isWanted = () => true,
  { agent, fetchApiAgent } = useApiAgent(),
) {
  const merchant = reactive({
    userType: 'new' as string,
    zombieChoice: null as OpeningChoice | null,
    /** his phone belongs to another merchant, or to an account of one */
    mobileOccupied: false,
    mobileReuseBlocked: false,
    /** his companies; those that only employ him are left out */
    erpTenants: [] as ErpTenant[],
    /** the same with the stores that he can still open */
    erpTenantsForOpen: [] as ErpTenant[],
    registeredUserId: 0,
    userSourceDevice: 0,
    userSourcePlace: 0,
  })

  const opener = (): Opener => ({
    phone: phoneForm.phone,
    smsCode: phoneForm.verifyCode,
    userType: merchant.userType,
    zombieChoice: merchant.zombieChoice,
  })

  /** Fails with the reason when the phone is refused. */
  async function identify(): Promise<void> {
    const reply = await checkUser(phoneForm.phone, phoneForm.verifyCode)
    const data = accepted(reply, t('forgotPassword.verifyFailed')).data ?? {}
    Object.assign(merchant, {
      userType: data.user_type ?? '',
      zombieChoice: null,
      mobileOccupied: isOn(data.mobile_occupied),
      mobileReuseBlocked: isOn(data.mobile_reuse_blocked),
      erpTenants: ownCompanies(data),
      // What was known of another phone would open his store under somebody else's company.
      erpTenantsForOpen: [],
      registeredUserId: data.user_id ?? 0,
      userSourceDevice: data.source_device ?? 0,
      userSourcePlace: data.source_place ?? 0,
    })
    if (merchant.userType === 'new') refuseOccupied()
    if (data.user_id) await fetchApiAgent(data.user_id)
  }

  function refuseOccupied() {
    if (merchant.mobileOccupied) throw new Error(t('register.mobileOccupiedBlock'))
  }

  /** The way back of somebody who was away for long; fails with the reason when it is barred. */
  function chooseReturn(option: 'reuse' | 'new') {
    if (option === 'new') refuseOccupied()
    else if (merchant.mobileReuseBlocked) throw new Error(t('register.mobileReuseBlocked'))
    merchant.zombieChoice = option === 'reuse' ? 'reuse_erp' : 'new'
  }

  /** Makes the merchant's account, and learns what he can open. */
  async function register(): Promise<void> {
    const { phone, smsCode, userType, zombieChoice } = opener()
    const who = { phone, sms_code: smsCode, user_type: userType, choice: zombieChoice ?? '' }
    const { data } = accepted(await registerComUser(who), t('register.registerFailed'))
    if (!isWanted()) return
    toast.success(t('register.registerAccountSuccess'))
    merchant.registeredUserId = data?.user_id ?? 0
    if (data?.access_token) keepText('access_token', data.access_token)
    await fetchApiAgent(merchant.registeredUserId)
    await fetchErpStoresForOpen()
  }

  /** Never fails: without an answer the form offers nothing. */
  async function fetchErpStoresForOpen(): Promise<void> {
    if (!merchant.registeredUserId) return
    try {
      const reply = await getErpStores(merchant.registeredUserId)
      merchant.erpTenantsForOpen = ownCompanies(accepted(reply, 'refused').data)
    } catch (error) {
      console.warn('获取ERP门店列表失败:', error)
      merchant.erpTenantsForOpen = []
      if (isWanted()) toast.error(t('onboarding.loadStoresFailed'))
    }
  }

  return {
    merchant,
    agent,
    opener,
    fetchApiAgent,
    identify,
    chooseReturn,
    register,
    fetchErpStoresForOpen,
  }
}

/** An employee opens no stores for his company. */
const ownCompanies = (found?: { erp_tenants?: ErpTenant[] } | null) =>
  (found?.erp_tenants ?? []).filter(({ role }) => role !== 'emp')

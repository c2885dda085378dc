import { onUnmounted, type Ref, reactive, watch } from 'vue'
import { newestOnly } from '../actions'
import { checkAccount, getPhoneStores } from '../api/account'
import type { PhoneCompany, PhoneStore } from '../api/records'
import { contentOf } from '../api/sign-in'
import { t } from '../i18n'
import { PHONE } from '../rules'
import { extractErrorCode, extractErrorMessage } from './failures'
import type { DeviceBoundTenant } from './useDeviceBoundTenant'

const CHECK_AFTER = 500

interface Kind {
  /** shorter entries are not worth a question */
  minLength: number
  /** a phone whatever it looks like */
  isPhone?: boolean
  /** shown when the cloud knows the account, but no store for it */
  noStoreText?: () => string
}

const nothingFound = () => ({
  companies: [] as PhoneCompany[],
  selectedCompanyId: 0,
  stores: [] as PhoneStore[],
  selectedStoreId: undefined as PhoneStore['store_id'] | undefined,
})

/** While somebody fills in who they are: whether the cloud knows them, and their stores. */
export function useStoreLookup(
  deviceBoundTenant: Ref<DeviceBoundTenant | null>,
  { minLength, isPhone, noStoreText }: Kind,
) {
  const found = reactive({ checkError: '', ...nothingFound() })
  /** what the operator has picked himself */
  let chosen: PhoneStore['store_id'] | undefined
  /** all companies that the cloud named, those of other terminals included */
  let named: PhoneCompany[] = []
  const ask = newestOnly()
  let timer: ReturnType<typeof setTimeout> | undefined

  function clearStores() {
    chosen = undefined
    Object.assign(found, nothingFound())
  }

  function choose(storeId: PhoneStore['store_id']) {
    found.selectedStoreId = chosen = storeId
  }

  /** No question that was asked before counts any more, or it would bring in somebody else's stores. */
  function dropQuestions() {
    clearTimeout(timer)
    ask()
  }
  onUnmounted(dropQuestions)

  function clear() {
    dropQuestions()
    clearStores()
    found.checkError = ''
  }

  /** For a field that has just been left. */
  function checkSoon(who: string) {
    dropQuestions()
    if (who.length < minLength) clear()
    else timer = setTimeout(() => void check(who), CHECK_AFTER)
  }

  const isPhoneNumber = (who: string) => isPhone || PHONE.test(who)

  async function check(who: string) {
    const isNewest = ask()
    const type = isPhoneNumber(who) ? 'sms' : 'account'
    try {
      await checkAccount(who, type, deviceBoundTenant.value?.tenantId)
      if (!isNewest()) return
      found.checkError = ''
    } catch (error) {
      if (!isNewest()) return
      const isUnknown = isUnknownAccount(error)
      if (isUnknown) clearStores()
      found.checkError = isUnknown ? extractErrorMessage(error, t('login.accountNotFound')) : ''
      return
    }
    await lookUp(who)
  }

  async function lookUp(who: string) {
    const isNewest = ask()
    const tenantId = deviceBoundTenant.value?.tenantId
    try {
      const reply = isPhoneNumber(who)
        ? await getPhoneStores(who, tenantId)
        : await getPhoneStores(undefined, tenantId, who)
      if (!isNewest()) return
      const content = contentOf(reply)
      if (isPhone) console.log('公司门店检查结果:', content)
      named = content.companies ?? []
      take()
    } catch (error) {
      console.warn(`查询${isPhone ? '手机号' : '账号'}关联公司门店失败:`, error)
    }
  }

  /** A terminal that belongs to a company shows no other. */
  function take() {
    const { tenantId, storeId } = deviceBoundTenant.value ?? {}
    const companies = named.filter(({ tenant_id }) => !tenantId || Number(tenant_id) === tenantId)
    const [company] = companies
    if (!company) {
      clearStores()
      if (noStoreText) found.checkError = noStoreText()
      return
    }
    const stores = company.stores ?? []
    const the = (id: unknown) => stores.find(({ store_id }) => Number(store_id) === Number(id))
    // Asked again for the same person, the choice that was made stays.
    const selected = the(chosen) ?? the(storeId) ?? stores[0]
    Object.assign(found, {
      companies,
      selectedCompanyId: Number(company.tenant_id),
      stores,
      selectedStoreId: selected?.store_id,
    })
  }

  // Known late, it would be sent with a store of another company.
  watch(deviceBoundTenant, () => {
    if (found.companies.length) take()
  })

  return { found, choose, checkSoon, lookUp, clear, dropQuestions }
}

export const isUnknownAccount = (error: unknown) =>
  ['account_not_found', 'account_not_found_in_store'].includes(extractErrorCode(error))

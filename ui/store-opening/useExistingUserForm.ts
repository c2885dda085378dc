import { computed, reactive, ref, watch } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import type { ErpStore, ErpTenant } from '../api/records'
import { toast } from '../feedback'
import { t } from '../i18n'
import type { StoreForm } from './open-store'
import { fieldOf, type Option } from './option'
import { isQuickLogin } from './quick-login'
import { storeNameComplaint } from './store-name'
import { useCompanyCheck } from './useCompanyCheck'

interface Merchant {
  erpTenants?: ErpTenant[]
  sourceDevice?: number
  sourcePlace?: number
}

// A name of digits comes as a number.
const storeOption = ({ tenant_store_id = 0, store_name = '' }: ErpStore) => ({
  label: String(store_name),
  value: `existing_${tenant_store_id}`,
  storeId: tenant_store_id,
})

/** A merchant's company and one of its stores; both may also be new. */
export function useExistingUserForm(merchant: Merchant) {
  const form = reactive({ companyName: '', storeName: '' })
  /** the store that its name stands for; none when it is a new one */
  const pickedStore = ref<CloudId>()
  const { checking, error, check, forget } = useCompanyCheck({
    taken: () => t('register.companyNameExists'),
    unknown(failure) {
      console.warn('[StoreOpening] the company name could not be checked:', failure)
      return ''
    },
  })

  const tenants = computed(() => merchant.erpTenants ?? [])
  const tenant = computed(() => tenantNamed(form.companyName))
  const tenantNamed = (name: string) =>
    tenants.value.find(({ fullname }) => fullname && String(fullname).trim() === name.trim())
  const companyOptions = computed(() =>
    tenants.value.map(({ fullname = '', domain }) => ({
      label: String(fullname),
      value: String(fullname),
      domain,
    })),
  )
  const storeOptions = computed(() => Object.values(tenant.value?.stores ?? {}).map(storeOption))
  /** how the company is entered */
  const companyField = computed(() => {
    if (!isQuickLogin(merchant.sourceDevice, merchant.sourcePlace)) return 'search'
    if (tenants.value.length > 1) return 'select'
    return tenants.value.length ? 'locked' : 'text'
  })

  function chooseCompany(choice: Option) {
    forget()
    form.companyName = fieldOf(choice, 'value')
    const [first] = storeOptions.value
    form.storeName = first?.label ?? ''
    pickedStore.value = first?.storeId
  }

  // Whoever can log in with his phone finds his company filled in.
  watch(
    tenants,
    ([first]) => {
      const isOpen = companyField.value === 'search' || form.companyName
      if (first?.fullname && !isOpen) chooseCompany(String(first.fullname))
    },
    { immediate: true },
  )

  function typeCompany(name: string) {
    if (name === form.companyName) return
    forget()
    form.companyName = name
  }

  /** A company of the merchant's own needs no question. */
  async function applyCompanyText(text: string) {
    const name = text.trim()
    if (!name || companyField.value === 'select' || tenantNamed(name)) forget()
    else await check(name)
  }

  function chooseStore(option: Option) {
    form.storeName = fieldOf(option, 'label')
    pickedStore.value = (option as ReturnType<typeof storeOption>).storeId
  }

  /** Whoever types the name of a store that is there means that store. */
  function applyStoreText(text: string) {
    const named = storeOptions.value.filter(({ label }) => label.trim() === text.trim())
    const meant = named.find(({ storeId }) => storeId === pickedStore.value) ?? named[0]
    if (meant) chooseStore(meant)
    else pickedStore.value = undefined
  }

  async function validate(): Promise<boolean> {
    const company = form.companyName
    await applyCompanyText(company)
    // A name that was typed during the check has not been checked.
    if (!company.trim() || error.value || form.companyName !== company) return false
    applyStoreText(form.storeName)
    const complaint = storeNameComplaint(form.storeName)
    if (complaint) toast.warning(complaint)
    return !complaint
  }

  const getFormData = (): StoreForm => ({
    selectedStores: pickedStore.value ? [pickedStore.value] : [],
    erpTenantId: (tenant.value ?? tenants.value[0])?.tenant_id ?? 0,
    companyName: withoutBrackets(form.companyName),
    subdomain: tenant.value?.domain ?? '',
    storeName: form.storeName,
  })

  function resetForm() {
    forget()
    Object.assign(form, { companyName: '', storeName: '' })
    pickedStore.value = undefined
  }

  return {
    form,
    checking,
    error,
    companyField,
    companyOptions,
    storeOptions,
    chooseCompany,
    typeCompany,
    applyCompanyText,
    chooseStore,
    applyStoreText,
    offered: { validate, getFormData, resetForm },
  }
}

/** The name up to its first bracket; one that begins with a bracket stays whole. */
const withoutBrackets = (name: string) => (/^[^()]+/.exec(name)?.[0] ?? name).trim()

/*
 * Holds the names of a new company and its first store, and passes them only when the company name
 * is confirmed as free. Typing drops an earlier verdict, leaving the field asks for one, and
 * validation reuses an answer still held or asks again. While a company name is locked, it is
 * taken over and not asked about.
 */
import { reactive, watch } from 'vue'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import type { StoreForm } from './open-store'
import { storeNameComplaint } from './store-name'
import { useCompanyCheck } from './useCompanyCheck'

/** A new company and its first store. */
export function useNewUserForm(lockedCompanyName: () => string) {
  const form = reactive({ companyName: '', storeName: '' })
  const { checking, error, check, forget } = useCompanyCheck({
    taken() {
      toast.warning(t('register.companyNameInUse'))
      return t('register.companyNameInUse')
    },
    unknown: (failure) => reasonOf(failure, t('register.companyCheckFailed')),
  })

  watch(
    lockedCompanyName,
    (name) => {
      if (name) typeCompany(name)
    },
    { immediate: true },
  )

  function typeCompany(name: string) {
    form.companyName = name
    // Without this a late answer about the former name would still put its complaint below the
    // field.
    forget()
  }

  /** Runs when the field is left. */
  async function checkName() {
    const name = form.companyName.trim()
    if (name && !lockedCompanyName()) await check(name)
  }

  /** Warns of all that is wrong. */
  async function validate(): Promise<boolean> {
    const isNameFree = await checkNameForOpening()
    const complaint = storeNameComplaint(form.storeName)
    if (complaint) toast.warning(complaint)
    return isNameFree && !complaint
  }

  async function checkNameForOpening(): Promise<boolean> {
    const name = form.companyName.trim()
    if (!name) toast.warning(t('register.checkCompanyFirst'))
    if (!name || lockedCompanyName()) return name !== ''
    // Must be read before the check. A remembered 'taken' comes back without `taken()` running
    // again, so only this flag gets the user warned on a second try.
    const wasTold = error.value !== ''
    const verdict = await check(name)
    if (verdict === 'unknown') toast.warning(error.value)
    if (verdict === 'taken' && wasTold) toast.warning(t('register.companyNameInUseRecheck'))
    // A name that was typed during the check has not been checked.
    return verdict === 'free' && form.companyName.trim() === name
  }

  const getFormData = (): StoreForm => ({ ...form })

  function resetForm() {
    typeCompany('')
    form.storeName = ''
  }

  return { form, checking, error, typeCompany, checkName, validate, getFormData, resetForm }
}

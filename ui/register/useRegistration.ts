import { onUnmounted, ref, shallowRef } from 'vue'
import { newestOnly, useAction, useActionGroup } from '../actions'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { CREATING, FORM, IDENTITY, PHONE, REGISTERING } from '../onboarding/register/stages'
import { pause } from '../pause'
import { useApiAgent } from '../store-opening/api-agent'
import type { OpenedStore } from '../store-opening/open-store'
import { useMerchant } from '../store-opening/useMerchant'
import { type FormBridge, useOpenStoreSubmit } from '../store-opening/useOpenStoreSubmit'
import { usePhoneVerify } from './usePhoneVerify'

/** Time to read what the check has found, and for the form's companies to arrive. */
const READING_TIME = 1200
const CALM = 300

/**
 * One merchant's way from his phone to a store. Once the page is left, nothing of it goes on. The wizard leads
 * him the same way by steps of its own (`onboarding/register`): what changes here often changes there, too.
 */
export function useRegistration(form: () => FormBridge | null, opening = useApiAgent()) {
  let isWanted = true
  onUnmounted(() => {
    isWanted = false
  })

  const step = ref(PHONE)
  const actions = useActionGroup()
  /** Whoever goes back and checks again starts a new count before his account is made. */
  const identification = newestOnly()

  const { phoneForm, ...phone } = usePhoneVerify({
    actions,
    isWanted: () => isWanted,
    identify: () => known.identify(),
    onIdentified() {
      step.value = IDENTITY
      // Not waited for: the merchant may go back meanwhile.
      if (merchant.userType === 'new') void registerWhenRead(identification())
    },
  })
  const known = useMerchant(phoneForm, () => isWanted, opening)
  const { merchant, agent, opener } = known

  async function registerWhenRead(isNewest: () => boolean) {
    await pause(READING_TIME)
    if (isWanted && isNewest() && step.value === IDENTITY) await registration.run()
  }

  /** Whoever goes back meanwhile is led on when it ends, and starts no second one. */
  const registration = useAction(register, actions)

  async function register() {
    step.value = REGISTERING
    try {
      await known.register()
      if (isWanted) step.value = FORM
    } catch (error) {
      if (!isWanted) return
      toast.error(reasonOf(error, t('register.registerAccountFailed')))
      step.value = PHONE
    }
  }

  const comeBack = useAction(async (option: 'reuse' | 'new') => {
    try {
      known.chooseReturn(option)
    } catch (error) {
      return toast.error(reasonOf(error, t('register.registerAccountFailed')))
    }
    await register()
  }, actions)

  const openAnother = useAction(async () => {
    await known.fetchErpStoresForOpen()
    await pause(CALM)
    if (isWanted) step.value = FORM
  }, actions)

  const created = shallowRef<OpenedStore>()
  const submission = useOpenStoreSubmit({
    form,
    opener,
    agent,
    group: actions,
    isWanted: () => isWanted,
    otherwise: 'register.openStoreErrorMsg',
    onStoreCreated(store) {
      const { tenantId, storeIds, domain } = store
      console.log('开店成功:', { tenantId, storeIds, domain })
      created.value = store
      step.value = CREATING
    },
  })

  /** False at the phone, where going back leaves the page. */
  function back(): boolean {
    if (step.value === PHONE) return false
    const chooses = step.value === FORM && merchant.userType === 'zombie'
    if (chooses) merchant.zombieChoice = null
    step.value = chooses ? IDENTITY : PHONE
    return true
  }

  return {
    ...phone,
    actions,
    step,
    phoneForm,
    merchant,
    agent,
    comeBack,
    openAnother,
    created,
    submission,
    back,
  }
}

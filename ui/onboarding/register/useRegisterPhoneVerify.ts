import { computed, reactive, ref } from 'vue'
import { type ActionGroup, useAction } from '../../actions'
import { sendSms } from '../../api/account'
import { useCodeRequest } from '../../captcha/code-request'
import { reasonOf, toast } from '../../feedback'
import { t } from '../../i18n'
import { pause } from '../../pause'
import { CODE_LENGTH, PHONE_LENGTH } from '../../rules'
import { useMerchant } from '../../store-opening/useMerchant'
import { useOnboardingStore } from '../../stores/onboarding'
import { alone } from '../wizard-actions'
import { FORM, IDENTITY, PHONE, REGISTERING } from './stages'

/** Time to read what the check has found, and for the form's companies to arrive. */
const READING_TIME = 1200
const CALM = 300

/**
 * From a phone to a merchant's account: each way ends at the form that opens a store. The registration page
 * does the same without the wizard (`register/useRegistration.ts`): what changes here often changes there, too.
 */
export function useRegisterPhoneVerify(actions: ActionGroup) {
  const onboarding = useOnboardingStore()
  const { tenantConfirmData } = onboarding
  const phoneForm = reactive({ phone: '', verifyCode: '' })
  const isVerifying = ref(false)
  const known = useMerchant(phoneForm)
  const { merchant } = known

  const canVerifyPhone = computed(
    () => phoneForm.phone.length === PHONE_LENGTH && phoneForm.verifyCode.length === CODE_LENGTH,
  )

  const codeRequest = useCodeRequest({
    send: (captchaId, picked) => alone(actions, () => sendSms(phoneForm.phone, captchaId, picked)),
    onFailed: (error) => toast.error(reasonOf(error, t('register.requestFailedRetry'))),
  })

  /** Its button waits for the countdown, the Enter key does not. Meant so, and unlike the registration page. */
  function handleSendCode() {
    if (phoneForm.phone.length !== PHONE_LENGTH) toast.warning(t('register.wrongPhone'))
    else codeRequest.captchaVisible = !codeRequest.sending
  }

  async function verifyCode() {
    if (!canVerifyPhone.value) {
      toast.warning(t('register.phoneAndCodeRequired'))
      return
    }
    isVerifying.value = true
    try {
      await known.identify()
    } catch (error) {
      toast.error(reasonOf(error, t('forgotPassword.verifyFailed')))
      return
    } finally {
      isVerifying.value = false
    }
    await onboarding.setRegisterStep(IDENTITY)
    if (merchant.userType !== 'new') return
    await pause(READING_TIME)
    if (onboarding.registerStep === IDENTITY) await registerComUser()
  }

  async function registerComUser() {
    await onboarding.setRegisterStep(REGISTERING)
    try {
      await known.register()
    } catch (error) {
      toast.error(reasonOf(error, t('register.registerAccountFailed')))
      await onboarding.setRegisterStep(PHONE)
      return
    }
    await onboarding.setRegisterStep(FORM)
  }

  const verify = useAction(verifyCode, actions)

  const takeZombieOption = useAction(async (option: 'reuse' | 'new') => {
    try {
      known.chooseReturn(option)
    } catch (error) {
      toast.error(reasonOf(error, t('register.registerAccountFailed')))
      return
    }
    await registerComUser()
  }, actions)

  const goToStep3 = useAction(async () => {
    await known.fetchErpStoresForOpen()
    await pause(CALM)
    await onboarding.setRegisterStep(FORM)
  }, actions)

  /** Somebody who has companies picks one of them after all. */
  const goToTenantSelect = useAction(async () => {
    const { phone, verifyCode: smsCode } = phoneForm
    Object.assign(tenantConfirmData, { tenants: merchant.erpTenants, phone, smsCode })
    await onboarding.setSubStep('login')
    await onboarding.setTenantConfirmSubStep('verify')
  }, actions)

  /** Goes on with the phone that was typed at the choice of a company. */
  function begin() {
    phoneForm.phone = tenantConfirmData.phone
    phoneForm.verifyCode = tenantConfirmData.smsCode
    void known.fetchApiAgent()
    if (!onboarding.noTenantAutoVerify || !canVerifyPhone.value) return
    onboarding.noTenantAutoVerify = false
    void alone(actions, verifyCode)
  }

  return {
    ...known,
    phoneForm,
    canVerifyPhone,
    isVerifying,
    codeRequest,
    handleSendCode,
    verify,
    takeZombieOption,
    goToStep3,
    goToTenantSelect,
    begin,
  }
}

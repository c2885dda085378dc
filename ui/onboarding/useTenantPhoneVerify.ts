import { computed, reactive, toRefs } from 'vue'
import { type ActionGroup, useAction } from '../actions'
import { sendSms } from '../api/account'
import { useCodeRequest } from '../captcha/code-request'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { CODE_LENGTH, PHONE_LENGTH } from '../rules'
import { useOnboardingStore } from '../stores/onboarding'
import { alone } from './wizard-actions'

/** The merchant proves by an SMS code that the phone is his. */
export function useTenantPhoneVerify(actions: ActionGroup, onNoTenant: () => void) {
  const onboarding = useOnboardingStore()
  const { tenantConfirmData } = onboarding
  const form = reactive({ phone: '', smsCode: '' })
  const canVerify = computed(
    () => form.phone.length === PHONE_LENGTH && form.smsCode.length === CODE_LENGTH,
  )

  const codeRequest = useCodeRequest({
    send: (captchaId, picked) => {
      tenantConfirmData.phone = form.phone
      return alone(actions, () => sendSms(form.phone, captchaId, picked, 'register'))
    },
    onFailed: (error) => toast.error(reasonOf(error, t('login.sendSmsFailed'))),
  })

  function handleSendSms() {
    if (form.phone.length === PHONE_LENGTH) codeRequest.ask()
    else toast.warning(t('login.inputPhone'))
  }

  const verify = useAction(async () => {
    if (!canVerify.value) return
    Object.assign(tenantConfirmData, form)
    const answer = await onboarding.verifyPhoneAndGetTenants()
    if (answer.ok) await onboarding.setTenantConfirmSubStep('select')
    else if (answer.noTenant) onNoTenant()
  }, actions)

  const clearForm = () => void Object.assign(form, { phone: '', smsCode: '' })

  return { ...toRefs(form), canVerify, codeRequest, handleSendSms, verify, clearForm }
}

import { computed, reactive } from 'vue'
import { type ActionGroup, useAction } from '../actions'
import { sendSms } from '../api/account'
import { useCodeRequest } from '../captcha/code-request'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { CODE_LENGTH, PHONE_LENGTH } from '../rules'

interface Verification {
  actions: ActionGroup
  isWanted: () => boolean
  /** fails with the reason when the phone is refused */
  identify: () => Promise<void>
  onIdentified: () => void
}

/** The merchant proves that the phone is his: by captcha, then by the code that it gets. */
export function usePhoneVerify({ actions, isWanted, identify, onIdentified }: Verification) {
  const phoneForm = reactive({ phone: '', verifyCode: '' })
  const canVerifyPhone = computed(
    () => phoneForm.phone.length === PHONE_LENGTH && phoneForm.verifyCode.length === CODE_LENGTH,
  )

  const codeRequest = useCodeRequest({
    send: (captchaId, picked) => sendSms(phoneForm.phone, captchaId, picked),
    onFailed: (error) => toast.error(reasonOf(error, t('register.requestFailedRetry'))),
  })
  function handleSendCode() {
    // Meant so: in the wizard the Enter key asks for another code also during the countdown.
    if (codeRequest.countdown) return
    if (phoneForm.phone.length !== PHONE_LENGTH) toast.warning(t('register.wrongPhone'))
    else codeRequest.ask()
  }

  const verify = useAction(async () => {
    if (!canVerifyPhone.value) return toast.warning(t('register.phoneAndCodeRequired'))
    try {
      await identify()
    } catch (error) {
      if (isWanted()) toast.error(reasonOf(error, t('forgotPassword.verifyFailed')))
      return
    }
    if (isWanted()) onIdentified()
  }, actions)

  return { phoneForm, canVerifyPhone, codeRequest, handleSendCode, verify }
}

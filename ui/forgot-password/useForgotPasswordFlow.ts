import { reactive, ref } from 'vue'
import { useAction } from '../actions'
import { resetPasswordByPhone, sendResetSmsCode, verifyResetSmsCode } from '../api/password-reset'
import { useCodeRequest } from '../captcha/code-request'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import type { ResetTargets } from './useResetTargets'

export type Stage = 'phone' | 'password' | 'done'

/** From a phone number to a new password. */
export function useForgotPasswordFlow(account: ResetTargets) {
  const { targets, deviceBoundTenant, forgetTargets } = account
  const stage = ref<Stage>('phone')
  const form = reactive({ phone: '', smsCode: '' })
  const passwordForm = reactive({ newPassword: '', confirmPassword: '' })
  /** Lets this page set the password; kept nowhere else. */
  let phoneToken = ''

  const code = useCodeRequest({
    send: (captchaId, picked) =>
      sendResetSmsCode(form.phone.trim(), captchaId, picked, deviceBoundTenant.value?.tenantId),
    onFailed: (error) => toast.error(reasonOf(error, t('forgotPassword.sendFailed'))),
  })

  const verify = useAction(async () => {
    const phone = form.phone.trim()
    try {
      const { data } = await verifyResetSmsCode(phone, form.smsCode.trim())
      phoneToken = data?.phone_token ?? ''
    } catch (error) {
      toast.error(reasonOf(error, t('forgotPassword.verifyFailed')))
      return
    }
    // Neither a late answer nor another number typed meanwhile may change whose password is set.
    if (targets.queryLoading || form.phone.trim() !== phone) forgetTargets()
    toast.success(t('forgotPassword.verifySuccess'))
    stage.value = 'password'
  })

  const submitNewPassword = useAction(async () => {
    const { newPassword, confirmPassword } = passwordForm
    const { selectedTenantId, selectedStoreId } = targets
    console.log('[忘记密码]', {
      selectedTenantId,
      selectedStoreId,
      newPassword: '***',
      phoneToken: '***',
    })
    try {
      await resetPasswordByPhone(
        phoneToken,
        newPassword,
        confirmPassword,
        selectedTenantId,
        selectedStoreId,
      )
    } catch (error) {
      console.error('[忘记密码] the new password was refused:', reasonOf(error, ''))
      toast.error(reasonOf(error, t('forgotPassword.resetFailed')))
      return
    }
    toast.success(t('forgotPassword.resetSuccess'))
    stage.value = 'done'
  })

  async function start() {
    await account.loadDeviceBoundTenant()
    // Who was found before that may belong to another company, and a locked one cannot be changed.
    const isOpen = stage.value === 'phone' && !verify.busy
    if (isOpen && targets.resetTargets.length) await account.queryResetTargetsData(form.phone)
  }

  return { stage, form, passwordForm, code, verify, submitNewPassword, start }
}

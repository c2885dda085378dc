import { type Ref, reactive } from 'vue'
import { type ActionGroup, useAction } from '../actions'
import { sendSms } from '../api/account'
import { keptText } from '../browser-storage'
import { useCodeRequest } from '../captcha/code-request'
import { toast } from '../feedback'
import { t } from '../i18n'
import { PHONE_LENGTH } from '../rules'
import { useUserStore } from '../stores/user'
import { extractErrorMessage } from './failures'
import { follow, type LoginCallbacks } from './login-outcome'
import type { DeviceBoundTenant } from './useDeviceBoundTenant'
import { isUnknownAccount, useStoreLookup } from './useStoreLookup'

/** The login with a phone and a code sent to it. */
export function useSmsLogin(
  deviceBoundTenant: Ref<DeviceBoundTenant | null>,
  callbacks: LoginCallbacks,
  validate: () => Promise<boolean>,
  group: ActionGroup,
) {
  const user = useUserStore()
  const form = reactive({ phone: '', smsCode: '', rememberMe: false })
  const lookup = useStoreLookup(deviceBoundTenant, { minLength: PHONE_LENGTH, isPhone: true })

  /** A login asks for the stores itself, and must not lose its answer. */
  function handlePhoneBlur() {
    if (!handleSmsLogin.busy) lookup.checkSoon(form.phone)
  }

  function restoreRememberedPhone() {
    form.phone = keptText('remembered_phone')
    form.rememberMe = form.phone !== ''
  }

  let sentTo = ''
  const code = useCodeRequest({
    send(captchaId, picked) {
      sentTo = form.phone
      return sendSms(sentTo, captchaId, picked, 'login', deviceBoundTenant.value?.tenantId)
    },
    onSent() {
      if (form.phone === sentTo && !handleSmsLogin.busy) void lookup.lookUp(sentTo)
    },
    onFailed: (error) => toast.error(failureText(error, t('login.sendSmsFailed'))),
  })

  function handleSendSmsCode() {
    if (form.phone.length === PHONE_LENGTH) code.ask()
    else toast.warning(t('login.inputPhone'))
  }

  const handleSmsLogin = useAction(async () => {
    if (!(await validate())) return
    toast.closeAll()
    const { phone, smsCode, rememberMe } = form
    // The stores that are shown now are the ones that count.
    lookup.dropQuestions()
    if (!lookup.found.stores.length) await lookup.lookUp(phone)
    // Somebody else has been entered meanwhile: the stores may be his.
    if (form.phone !== phone) return
    const storeId = lookup.found.selectedStoreId
    const loginParams = {
      phone,
      sms_code: smsCode,
      rememberMe,
      tenant_id: deviceBoundTenant.value?.tenantId,
      store_id: storeId,
    }
    try {
      const outcome = await user.loginBySms(loginParams)
      const known = ('phone' in outcome && outcome.phone) || phone
      await follow(outcome, callbacks, {
        register: { smsInfo: { phone: known, smsCode, rememberMe, storeId } },
        move: { isSms: true, loginParams },
      })
    } catch (error) {
      toast.error(failureText(error, t('login.loginFailedMessage')))
    }
  }, group)

  /** For the time in which the other way to log in is shown. */
  function leave() {
    form.smsCode = ''
    code.stop()
    lookup.clear()
  }

  return {
    form,
    lookup,
    code,
    handlePhoneBlur,
    restoreRememberedPhone,
    handleSendSmsCode,
    handleSmsLogin,
    leave,
  }
}

const failureText = (error: unknown, fallback: string) =>
  extractErrorMessage(error, isUnknownAccount(error) ? t('login.accountNotFound') : fallback)

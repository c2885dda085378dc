/*
 * Runs the login by account name and password. Leaving the name field starts a delayed store
 * lookup, whose selection is then sent with the login. The outcome goes through the page's
 * callbacks, together with the data needed to repeat the login should the terminal have to be
 * registered or moved.
 */
import { type Ref, reactive, ref } from 'vue'
import { type ActionGroup, useAction } from '../actions'
import { keptText } from '../browser-storage'
import { toast } from '../feedback'
import { t } from '../i18n'
import { useUserStore } from '../stores/user'
import { extractErrorCode, extractErrorMessage } from './failures'
import { follow, type LoginCallbacks } from './login-outcome'
import type { DeviceBoundTenant } from './useDeviceBoundTenant'
import { useStoreLookup } from './useStoreLookup'

/** Shorter texts are no account yet. */
const SHORTEST_ACCOUNT = 3

/** The login with account and password. */
export function useAccountLogin(
  deviceBoundTenant: Ref<DeviceBoundTenant | null>,
  callbacks: LoginCallbacks,
  validate: () => Promise<boolean>,
  group: ActionGroup,
) {
  const user = useUserStore()
  const form = reactive({ username: '', password: '', rememberMe: false })
  const showPassword = ref(false)
  const lookup = useStoreLookup(deviceBoundTenant, {
    minLength: SHORTEST_ACCOUNT,
    noStoreText: () => t('login.accountNoStoreAccess'),
  })

  const handleAccountBlur = () => lookup.checkSoon(form.username)

  function restoreRememberedAccount() {
    form.username = keptText('remembered_username')
    // A kept name is itself the sign that remembering was wanted, so the tick follows from it.
    form.rememberMe = form.username !== ''
  }

  async function copyUsername() {
    try {
      await navigator.clipboard.writeText(form.username)
      toast.success(t('message.copySuccess'))
    } catch {
      toast.error(t('message.copyFailed'))
    }
  }

  const handleLogin = useAction(async () => {
    if (!(await validate())) return
    toast.closeAll()
    // Both sets are copied before the request, so later typing or a new lookup cannot alter a
    // login that is repeated. They differ in the company: a terminal bound to none logs in without
    // tenant_id, while its registration names the selected company, say 7.
    const { selectedCompanyId, selectedStoreId: store_id } = lookup.found
    const loginParams = { ...form, tenant_id: deviceBoundTenant.value?.tenantId, store_id }
    const credentials = { ...form, tenant_id: selectedCompanyId || undefined, store_id }
    try {
      // Awaited inside the try, so a failure in the callback after a successful login also ends as
      // a toast.
      await follow(await user.login(loginParams), callbacks, {
        register: { credentials },
        move: { isSms: false, loginParams },
      })
    } catch (error) {
      toast.error(failureText(error))
    }
  }, group)

  /** For the time in which the other way to log in is shown. */
  function leave() {
    // The name and the tick stay for the return to this tab.
    form.password = ''
    showPassword.value = false
    lookup.clear()
  }

  return {
    form,
    showPassword,
    lookup,
    handleAccountBlur,
    restoreRememberedAccount,
    copyUsername,
    handleLogin,
    leave,
  }
}

function failureText(error: unknown) {
  switch (extractErrorCode(error)) {
    case 'account_not_found':
    case 'account_not_found_in_store':
      return extractErrorMessage(error, t('login.accountNotFound'))
    // Here the cloud's own text is ignored, while the other cases prefer it and use the
    // translation only as a fallback.
    case 'wrong_password':
      return t('login.wrongPassword')
    case 'wrong_password_multi_store':
      return extractErrorMessage(error, t('login.multiStorePasswordMismatch'))
    default:
      return extractErrorMessage(error, t('login.loginFailedMessage'))
  }
}

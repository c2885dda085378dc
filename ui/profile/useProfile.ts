import { ref } from 'vue'
import { useAction } from '../actions'
import { bridge } from '../bridge'
import { confirmed, reasonOf } from '../feedback'
import { t } from '../i18n'
import { onPageShown, usePageRouter } from '../page'
import { useUserStore } from '../stores/user'
import { useFrameTheme } from '../support/useFrameTheme'

/** Time to read why the page changes. */
const TO_LOGIN_AFTER = 2000

/** The page of the account that is logged in. */
export function useProfile() {
  const user = useUserStore()
  const router = usePageRouter()
  const loading = ref(true)
  const errorMessage = ref('')
  const successMessage = ref('')

  async function load() {
    loading.value = true
    try {
      await user.fetchUserInfo()
    } catch (error) {
      const reason = reasonOf(error, t('common.unknownError'))
      if (/401|unauthorized|未登录/i.test(reason)) {
        errorMessage.value = t('profile.sessionExpired')
        setTimeout(() => router.push('/login'), TO_LOGIN_AFTER)
      } else errorMessage.value = t('profile.fetchUserInfoFailed', { detail: reason })
    } finally {
      loading.value = false
    }
  }

  let isFirst = true
  onPageShown(() => {
    errorMessage.value = successMessage.value = ''
    if (isFirst || !user.userInfo) void load()
    isFirst = false
  })

  const logout = useAction(async () => {
    const title = t('common.info')
    const isSure = await confirmed({ title, text: t('profile.logoutConfirm'), type: 'warning' })
    if (!isSure) return
    void bridge.writeLocalLog('LOGOUT', t('logs.actions.logout')).catch(() => {})
    await user.logout()
    successMessage.value = t('common.logoutSuccess')
    void bridge.focusWindow().catch(() => {})
    // An address of its own brings a login page without anything of the last one.
    await router.replace({ path: '/login', query: { t: Date.now() } })
  })

  useFrameTheme()
  return { loading, errorMessage, successMessage, logout }
}

/*
 * Wires the two login forms to the steps that can follow: registering the terminal, moving it to
 * another store, or changing a made-up account name. Both forms report through the same callbacks
 * and share one action group with the two confirmations. On mounting, the terminal's company is
 * loaded while the fields are filled from the route or from the last login, and the filled name or
 * phone is looked up at once.
 */
import { computed, nextTick, onMounted, ref, type ShallowRef } from 'vue'
import { useRoute } from 'vue-router'
import { useActionGroup } from '../actions'
import { useUserStore } from '../stores/user'
import type AccountLoginForm from './AccountLoginForm.vue'
import { newsIsRead, useAfterLogin } from './after-login'
import type { LoginCallbacks } from './login-outcome'
import type SmsLoginForm from './SmsLoginForm.vue'
import { useAccountLogin } from './useAccountLogin'
import { useDeviceBoundTenant } from './useDeviceBoundTenant'
import { useDeviceRegistration } from './useDeviceRegistration'
import { useSmsLogin } from './useSmsLogin'
import { useSwapBind } from './useSwapBind'
import { useUsernameChange } from './useUsernameChange'

/** One of them is on screen. */
interface Forms {
  accountForm: Readonly<ShallowRef<InstanceType<typeof AccountLoginForm> | null>>
  smsForm: Readonly<ShallowRef<InstanceType<typeof SmsLoginForm> | null>>
}

/** Joins both ways to log in with what comes after. The page is built anew on every visit. */
export function useLoginPage({ accountForm, smsForm }: Forms) {
  const route = useRoute()
  const user = useUserStore()
  const { goOn, toPrint } = useAfterLogin()
  const { deviceBoundTenant, loadDeviceBoundTenant } = useDeviceBoundTenant()

  /** One login at a time: each ends the one before it. */
  const logins = useActionGroup()
  // A registration goes on to the page that asked for the login, while a move always ends at the
  // print tasks and leaves that kept address untouched.
  const registration = useDeviceRegistration(goOn, logins)
  const swap = useSwapBind(toPrint, logins)
  const naming = useUsernameChange()

  const callbacks: LoginCallbacks = {
    onNeedRegister: registration.open,
    onNeedSwapBind: swap.open,
    // This reads the account form that is created further down, which works because it runs only
    // after a login.
    async onLoginSuccess({ is_init, user_id }) {
      // Also after a login by phone: a new name is compared with this one.
      if (user.userInfo?.username) account.form.username = String(user.userInfo.username)
      await newsIsRead()
      // Leaving the page is handed over as goOn, so that a question about the name can come first.
      await naming.checkUsernameInit(is_init, user_id, goOn)
    },
  }
  // A form that is not on screen counts as invalid, so its login sends nothing.
  const account = useAccountLogin(
    deviceBoundTenant,
    callbacks,
    async () => (await accountForm.value?.validate()) ?? false,
    logins,
  )
  const sms = useSmsLogin(
    deviceBoundTenant,
    callbacks,
    async () => (await smsForm.value?.validate()) ?? false,
    logins,
  )

  const tab = ref<'account' | 'sms'>('account')
  /** Neither a login under way nor an open question leaves the tabs free. */
  function showTab(to: 'account' | 'sms') {
    if (to === tab.value || logins.busy) return
    // Both sides are cleared, whichever was shown, so no password, code or found stores carry
    // over.
    account.leave()
    sms.leave()
    tab.value = to
  }

  const lockedCompany = computed(() => {
    const { found } = tab.value === 'sms' ? sms.lookup : account.lookup
    // The first company found wins over the terminal's own, which shows while nothing is found;
    // with neither, the text is empty.
    const [selected] = found.companies
    return (selected ? selected.company_name : deviceBoundTenant.value?.companyName) ?? ''
  })

  const isCompanyKnown = ref(false)

  async function start() {
    // Not awaited, so the form is usable while the cloud is asked. The flag also turns true when
    // no company was found, since loading never fails.
    void loadDeviceBoundTenant().then(() => {
      isCompanyKnown.value = true
    })
    // A name in the address comes before a remembered phone, and that before a remembered account.
    const given = String(route.query.username ?? '')
    if (!given) sms.restoreRememberedPhone()
    if (sms.form.phone) tab.value = 'sms'
    else if (given) account.form.username = given
    else account.restoreRememberedAccount()
    // The form of the chosen tab must be rendered before it can take the focus.
    await nextTick()
    if (tab.value === 'sms') {
      smsForm.value?.focusPhone()
      sms.handlePhoneBlur()
    } else {
      accountForm.value?.focusUsername()
      account.handleAccountBlur()
    }
  }
  onMounted(start)

  return {
    tab,
    showTab,
    logins,
    lockedCompany,
    isCompanyKnown,
    account,
    sms,
    registration,
    swap,
    naming,
  }
}

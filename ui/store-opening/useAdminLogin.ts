/*
 * Logs this PC in as the administrator of a new store and asks the merchant first where the PC's
 * own binding is in question. login looks for a store the PC already has, then makes an attempt;
 * the outcome leads to the print page, to one of two dialogs or to the login page. rebind and
 * register are the yes to these dialogs, cancel is the no. The dialogs are reactive state that the
 * caller shows.
 */
import { reactive } from 'vue'
import { useAction, useActionGroup } from '../actions'
import type { Credentials } from '../api/records'
import { getFileConfig } from '../api/terminal'
import { askDeviceId } from '../bridge'
import { toast } from '../feedback'
import { t } from '../i18n'
import { usePageRouter } from '../page'
import { type LoginOutcome, useUserStore } from '../stores/user'
import { adminOf, type NewAdmin } from './admin-account'

interface Store {
  store_name?: string
  company_name?: string
}

/** Signs this terminal in to a store that was just opened; where that fails, its page for logins takes over. */
export function useAdminLogin(store: NewAdmin, onLoggedIn: () => void) {
  const user = useUserStore()
  const router = usePageRouter()
  const group = useActionGroup()
  const question = () => reactive({ visible: false, storeName: '', companyName: '' })
  /** whether the PC may leave the store that it has */
  const rebinding = question()
  /** whether a PC without a store may join this one */
  const registration = question()

  // Reads the store anew at each attempt, so ids or a password that arrived in the meantime are
  // used.
  const attempt = (more: Partial<Credentials>) => user.login({ ...adminOf(store), ...more })

  function ask(dialog: typeof rebinding, { store_name = '', company_name = '' }: Store) {
    Object.assign(dialog, { visible: true, storeName: store_name, companyName: company_name })
  }
  const askToRebind = (outcome: Extract<LoginOutcome, { need_swap_bind: true }>) =>
    ask(rebinding, {
      store_name: outcome.registered_store_name,
      company_name: outcome.registered_company_name,
    })

  // Closes both dialogs, whichever led here, and tells the caller before the route changes.
  async function finish(news: string) {
    rebinding.visible = registration.visible = false
    toast.success(news)
    onLoggedIn()
    await router.push('/print')
  }

  async function loginByHand() {
    rebinding.visible = registration.visible = false
    // Only the name goes into the address, not the password.
    await router.push({ path: '/login', query: { username: adminOf(store).username } })
  }

  const login = useAction(async () => {
    const present = await storeOfThisPc()
    // Asked before any login is sent; the attempt is then left to rebind.
    if (present) return ask(rebinding, present)
    // A thrown error becomes an outcome without success, so it ends at the login page like a
    // refusal.
    const outcome = await attempt({ force_bind: false }).catch(failed)
    if ('need_swap_bind' in outcome) askToRebind(outcome)
    else if ('need_register_device' in outcome) ask(registration, outcome)
    else if (outcome.success) await finish(t('register.autoLoginSuccess'))
    else await loginByHand()
  }, group)

  const rebind = useAction(async () => {
    const outcome = await attempt({ force_bind: true }).catch(failed)
    // Even a forced attempt can be answered with this question; the dialog then shows the store
    // named in the new answer.
    if ('need_swap_bind' in outcome) return askToRebind(outcome)
    if ('success' in outcome && outcome.success) return finish(t('login.swapSuccess'))
    toast.error(t('register.swapLoginFailed'))
    await loginByHand()
  }, group)

  const register = useAction(async () => {
    const outcome = await attempt({ confirm_register: true }).catch(failed)
    // Unlike in rebind, no answer opens another question here: whatever is not a success ends at
    // the login page.
    if ('success' in outcome && outcome.success) return finish(t('register.autoLoginSuccess'))
    toast.error(t('register.registerLoginFailed'))
    await loginByHand()
  }, group)

  const cancel = useAction(async (news: string) => {
    toast.info(news)
    await loginByHand()
  }, group)

  return { login, rebinding, rebind, registration, register, cancel }
}

function failed(error: unknown) {
  console.warn('[StoreOpening] the new administrator cannot log in:', error)
  return { success: false } as const
}

/** Nothing when the PC has no store, or nobody can tell. */
async function storeOfThisPc(): Promise<Store | undefined> {
  // A failure here does not stop the login: the attempt is made anyway, and its outcome can still
  // ask for a swap.
  try {
    const device = await askDeviceId()
    const { data } = device ? await getFileConfig(device) : {}
    // Both ids must be there and not 0; a terminal record without a store counts as no store.
    return data?.terminal_id && data.store_id ? data : undefined
  } catch (error) {
    console.warn('[StoreOpening] whether this terminal has a store cannot be told:', error)
  }
}

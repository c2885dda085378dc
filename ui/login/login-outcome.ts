import type { CloudId } from '../../src/shared/records/cloud'
import type { Credentials, SmsCredentials } from '../api/records'
import { toast } from '../feedback'
import { t } from '../i18n'
import type { LoginOutcome } from '../stores/user'

interface SmsInfo {
  phone: string
  smsCode: string
  rememberMe: boolean
  /** the store that the operator was asked about, whatever is looked up meanwhile */
  storeId?: CloudId
}

/** The login that joins a new terminal to its store. */
type Registration = { credentials: Credentials } | { smsInfo: SmsInfo }

/** The login that moves a terminal to another store. */
type Move =
  { isSms: false; loginParams: Credentials } | { isSms: true; loginParams: SmsCredentials }

/** The store that a new terminal would join. */
export type RegisterDeviceInfo = { storeName: string; companyName: string } & Registration

/** The store that the terminal belongs to, and that of this login. */
export type SwapBindInfo = {
  old_store_name: string
  old_company_name: string
  new_store_name: string
  new_company_name: string
} & Move

export type SignedIn = Extract<LoginOutcome, { success: true }>

/** What the page does next; it is the same for both ways to log in. */
export interface LoginCallbacks {
  onNeedRegister(info: RegisterDeviceInfo): void
  onNeedSwapBind(info: SwapBindInfo): void
  onLoginSuccess(outcome: SignedIn): Promise<void>
}

/** Leads from what a login has come to, to what comes next. One that came to nothing leads nowhere. */
export async function follow(
  outcome: LoginOutcome,
  callbacks: LoginCallbacks,
  { register, move }: { register: Registration; move: Move },
) {
  if ('need_swap_bind' in outcome) {
    toast.closeAll()
    callbacks.onNeedSwapBind({
      old_store_name: outcome.registered_store_name,
      old_company_name: outcome.registered_company_name,
      new_store_name: outcome.store_name,
      new_company_name: outcome.company_name,
      ...move,
    })
  } else if ('need_register_device' in outcome) {
    toast.closeAll()
    const { store_name: storeName, company_name: companyName } = outcome
    callbacks.onNeedRegister({ storeName, companyName, ...register })
  } else if (outcome.success) {
    const store = outcome.registered_store_name || t('login.currentStoreFallback')
    toast.success(
      outcome.is_new_device ? t('login.autoRegistered', { store }) : t('login.loginSuccessMessage'),
    )
    await callbacks.onLoginSuccess(outcome)
  }
}

/*
 * Holds the login that met an unregistered terminal while the operator is asked, and sends it
 * again as a registration on consent. Opening stores the login and fills the dialog, confirming
 * sends it, and closing drops it. After a success the account or phone is remembered or forgotten,
 * and the page moves on.
 */
import { reactive } from 'vue'
import { type ActionGroup, useAction } from '../actions'
import { forget, keepText } from '../browser-storage'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { useUserStore } from '../stores/user'
import { newsIsRead } from './after-login'
import type { RegisterDeviceInfo } from './login-outcome'

/** Asks whether a new terminal shall join the account's store, and repeats the login when it shall. */
export function useDeviceRegistration(goOn: () => unknown, group: ActionGroup) {
  const user = useUserStore()
  const dialog = reactive({ visible: false, storeName: '', companyName: '' })
  // Undefined when no question is open, and confirming then does nothing.
  let held: RegisterDeviceInfo | undefined

  function open(info: RegisterDeviceInfo) {
    held = info
    const { storeName, companyName } = info
    Object.assign(dialog, { visible: true, storeName, companyName })
  }

  /** What the operator has typed is kept no longer than the question. */
  function close() {
    held = undefined
    dialog.visible = false
  }

  async function register(info: RegisterDeviceInfo) {
    if ('smsInfo' in info) {
      const { phone, smsCode, storeId, rememberMe } = info.smsInfo
      await user.registerDeviceBySms({ phone, sms_code: smsCode, store_id: storeId })
      remember('remembered_phone', phone, rememberMe)
    } else {
      // The tick concerns this browser alone and is taken out of what is sent.
      const { rememberMe, ...credentials } = info.credentials
      await user.registerDevice(credentials)
      remember('remembered_username', credentials.username, rememberMe)
    }
  }

  const confirm = useAction(async () => {
    if (!held) return
    try {
      await register(held)
    } catch (error) {
      // The login stays held and the dialog open, so the operator can confirm again.
      toast.error(reasonOf(error, t('login.registerFailed')))
      return
    }
    // Closing before the pause leaves nothing to register twice. It keeps the store name, which
    // the message below still reads.
    close()
    toast.success(t('login.deviceRegistered', { store: dialog.storeName }))
    await newsIsRead()
    await goOn()
  }, group)

  return { dialog, open, close, confirm }
}

function remember(key: 'remembered_phone' | 'remembered_username', who: string, isWanted = false) {
  if (isWanted) keepText(key, who)
  else forget(key)
}

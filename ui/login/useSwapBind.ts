import { reactive } from 'vue'
import { type ActionGroup, useAction } from '../actions'
import { toast } from '../feedback'
import { t } from '../i18n'
import { useUserStore } from '../stores/user'
import { newsIsRead } from './after-login'
import { extractErrorMessage } from './failures'
import type { SwapBindInfo } from './login-outcome'

/** Asks whether the terminal shall move to the store of this login, and repeats the login when it shall. */
export function useSwapBind(toPrint: () => unknown, group: ActionGroup) {
  const user = useUserStore()
  const dialog = reactive({
    visible: false,
    oldCompanyName: '',
    oldStoreName: '',
    newCompanyName: '',
    newStoreName: '',
  })
  let held: SwapBindInfo | undefined

  function open(info: SwapBindInfo) {
    held = info
    Object.assign(dialog, {
      visible: true,
      oldCompanyName: info.old_company_name,
      oldStoreName: info.old_store_name,
      newCompanyName: info.new_company_name,
      newStoreName: info.new_store_name,
    })
  }

  /** What the operator has typed is kept no longer than the question. */
  function close() {
    held = undefined
    dialog.visible = false
  }

  const repeat = ({ isSms, loginParams }: SwapBindInfo) =>
    isSms
      ? user.loginBySms({ ...loginParams, force_bind: true })
      : user.login({ ...loginParams, force_bind: true })

  const confirm = useAction(async () => {
    if (!held) return
    try {
      const outcome = await repeat(held)
      close()
      if (!('success' in outcome && outcome.success)) return
    } catch (error) {
      toast.error(extractErrorMessage(error, t('login.swapFailed')))
      return
    }
    toast.success(t('message.swapSuccessMessage'))
    await newsIsRead()
    await toPrint()
  }, group)

  return { dialog, open, close, confirm }
}

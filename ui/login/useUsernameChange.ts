import { ref } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import { useAction, useActionGroup } from '../actions'
import { changeUsername, skipUsernameChange } from '../api/account'
import { contentOf } from '../api/sign-in'
import { keepText } from '../browser-storage'
import { toast } from '../feedback'
import { t } from '../i18n'
import { useUserStore } from '../stores/user'
import { extractErrorMessage } from './failures'

const USERNAME = /^[A-Za-z0-9_]{4,20}$/

/** Offers whoever has logged in with a made-up account name to change it, before the page is left. */
export function useUsernameChange() {
  const user = useUserStore()
  const showUsernameTipDialog = ref(false)
  const showChangeUsernameDialog = ref(false)
  const newUsernameError = ref('')
  const group = useActionGroup()
  let userId: CloudId = 0
  let continuation: (() => unknown) | undefined

  /** Closes the prompt and goes on: once, whichever way out comes first. */
  async function finish() {
    const goOn = continuation
    continuation = undefined
    showUsernameTipDialog.value = showChangeUsernameDialog.value = false
    await goOn?.()
  }

  async function checkUsernameInit(isInit: number, id: CloudId, goOn: () => unknown) {
    continuation = goOn
    userId = id
    if (isInit) showUsernameTipDialog.value = true
    else await finish()
  }

  const handleNeverModify = useAction(async () => {
    try {
      await skipUsernameChange(userId)
    } catch (error) {
      toast.error(extractErrorMessage(error, t('login.operationFailed')))
      return
    }
    toast.success(t('message.neverModifySuccess'))
    await finish()
  }, group)

  function handleConfirmModify() {
    showUsernameTipDialog.value = false
    newUsernameError.value = ''
    showChangeUsernameDialog.value = true
  }

  const handleSubmitChangeUsername = useAction(async (name: string, current: string) => {
    newUsernameError.value = faultOf(name, current)
    if (newUsernameError.value) return
    let given: string | undefined
    try {
      given = contentOf(await changeUsername(userId, name)).username
    } catch (error) {
      newUsernameError.value = extractErrorMessage(error, t('login.modifyFailed'))
      return
    }
    toast.success(t('message.usernameChangeSuccess'))
    if (user.userInfo) Object.assign(user.userInfo, { username: given || name, is_init: 0 })
    if (given) keepText('remembered_username', given)
    await finish()
  }, group)

  return {
    showUsernameTipDialog,
    showChangeUsernameDialog,
    newUsernameError,
    checkUsernameInit,
    handleSkipNextTime: finish,
    handleNeverModify,
    handleConfirmModify,
    handleSubmitChangeUsername,
    handleCloseChangeUsernameDialog: finish,
  }
}

function faultOf(name: string, current: string) {
  if (!name) return t('message.inputNewUsername')
  if (!USERNAME.test(name)) return t('message.usernameFormatError')
  return name === current.trim() ? t('message.sameUsernameError') : ''
}

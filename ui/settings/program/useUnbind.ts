import { useAction } from '../../actions'
import { appUnbindTerminal, isUnknownDevice } from '../../api/terminal'
import { forget } from '../../browser-storage'
import { confirmed, toast } from '../../feedback'
import { t } from '../../i18n'
import { usePageRouter } from '../../page'
import { useUserStore } from '../../stores/user'

/** Takes this PC from its store, once the operator has agreed. The wizard goes on knowing the company. */
export function useUnbind(device: () => string, forgetNames: () => void) {
  const user = useUserStore()
  const router = usePageRouter()

  return useAction(async () => {
    const isAgreed = await confirmed({
      type: 'warning',
      title: t('settings.unbindConfirmTitle'),
      text: t('settings.unbindConfirmMsg'),
      yes: t('settings.yes'),
      no: t('settings.no'),
      isDangerous: true,
    })
    if (!isAgreed) return
    try {
      // Of an earlier attempt perhaps only the answer was lost.
      await appUnbindTerminal(device()).catch((error) => {
        if (!isUnknownDevice(error)) throw error
      })
      toast.success(t('settings.unbindSuccess'))
      forgetNames()
      await user.logout()
      forget('onboarding_store_info')
      window.dispatchEvent(new Event('device-binding-updated'))
      await router.replace('/login')
    } catch (error) {
      console.error('[Settings] this PC is not unbound:', error)
      toast.error(t('settings.unbindFailed'))
    }
  })
}

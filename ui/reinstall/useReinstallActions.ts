import { ref } from 'vue'
import { useAction, useActionGroup } from '../actions'
import { reinstallUnbindTerminal } from '../api/terminal'
import { askDeviceId, bridge } from '../bridge'
import { forgetAll } from '../browser-storage'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { usePageRouter } from '../page'
import { resetOnboardingCache } from '../shell/set-up-check'
import { useOnboardingStore } from '../stores/onboarding'
import { useSettingsStore } from '../stores/settings'
import { useUserStore } from '../stores/user'
import { clearThisPc, done } from './clear-this-pc'
import type { ReinstallBinding } from './useReinstallBinding'

/** Keeps the terminal as it was set up, or wipes it. One choice at a time. */
export function useReinstallActions(binding: ReinstallBinding) {
  const router = usePageRouter()
  const onboarding = useOnboardingStore()
  const user = useUserStore()
  const choices = useActionGroup()
  /** The cloud has let this terminal go, and says so only once: from here on there is no way back. */
  const unbound = ref('')

  const keep = useAction(async () => {
    if (unbound.value) return
    try {
      await onboarding.complete()
      await done('clearReinstallMarker', () => bridge.clearReinstallMarker())
      // A wipe that failed before has marked the terminal as started over.
      await done('clearReinstallBind', () => bridge.clearReinstallBind())
      resetOnboardingCache(true)
      await router.push('/print')
      toast.success(t('reinstallChoice.configRestored'))
    } catch (error) {
      console.error('[ReinstallChoice] the set-up could not be kept:', error)
      toast.error(t('reinstallChoice.restoreConfigFailed'))
    }
  }, choices)

  const startOver = useAction(async () => {
    try {
      // Should the program end before the wipe does, the next start finishes it.
      await done('setReinstallBind', () => bridge.setReinstallBind(String(Date.now())))
      const detail = unbound.value || (await unbind(await askDeviceId()))
      await wipe()
      if (unbound.value) toast.success(t('reinstallChoice.localClearedWithUnbind', { detail }))
      else toast.warning(t('reinstallChoice.localClearedWithWarning', { detail }))
      await router.push('/onboarding')
    } catch (error) {
      console.error('[ReinstallChoice] this terminal could not be wiped:', error)
      const detail = reasonOf(error, t('common.unknownError'))
      toast.error(t('reinstallChoice.clearConfigFailed', { detail }))
    }
  }, choices)

  /** What came of it, in words. Whatever it is, the wipe goes on. */
  async function unbind(device: string): Promise<string> {
    const { boundTenantId, boundStoreId } = binding
    if (!device || !boundTenantId || !boundStoreId) return t('reinstallChoice.remoteUnbindSkipped')
    try {
      const reply = await reinstallUnbindTerminal(device, boundTenantId, boundStoreId)
      if (reply.success !== true && reply.code !== 200) {
        return reply.message || t('reinstallChoice.remoteUnbindFailed')
      }
      unbound.value = t('reinstallChoice.remoteUnbindSuccess')
      return unbound.value
    } catch (error) {
      console.warn('[ReinstallChoice] the cloud did not let this terminal go:', error)
      return t('reinstallChoice.remoteUnbindRequestFailed')
    }
  }

  async function wipe() {
    forgetAll()
    user.setToken('')
    user.userInfo = null
    try {
      const usual = { autoStart: true, minimizeToTray: true, checkUpdateOnStartup: true }
      useSettingsStore().updateSettings({ theme: 'light', ...usual })
    } catch (error) {
      console.error('[ReinstallChoice] the look could not be set back:', error)
    }
    await clearThisPc()
    onboarding.reset()
    resetOnboardingCache(false)
    await done('clearReinstallMarker', () => bridge.clearReinstallMarker())
  }

  return { choices, keep, startOver, unbound }
}

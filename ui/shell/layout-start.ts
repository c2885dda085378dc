/*
 * Chooses the operator's first page and keeps a few shell states fresh afterwards. Mounting
 * subscribes to the main process, then reads the version and runs start side by side. An unbound
 * terminal goes to the set-up, a reinstalled one to its choice page, and a bound one on to its
 * orders or the page already open, after which the profile is read.
 */
import { inject, onMounted, onUnmounted, ref } from 'vue'
import { useRouter } from 'vue-router'
import { bridge } from '../bridge'
import { finishWipe } from '../reinstall/clear-this-pc'
import { useOnboardingStore } from '../stores/onboarding'
import { usePrintQueueStore } from '../stores/print-queue'
import { useUserStore } from '../stores/user'
import type { useDeviceBinding } from './device-binding'

const MASK_DELAY = 200

/** Decides once, when the page has come up, where the operator starts. */
export function useLayoutStart(binding: ReturnType<typeof useDeviceBinding>) {
  const router = useRouter()
  const onboarding = useOnboardingStore()
  const printQueue = usePrintQueueStore()
  const user = useUserStore()
  const hideAppLoading = inject<() => void>('hideAppLoading', () => {})

  const isChecking = ref(true)
  const appVersion = ref('-')

  async function readVersion() {
    try {
      appVersion.value = (await bridge.getAppVersion()) || '-'
    } catch (error) {
      console.error('[Layout] the version cannot be read:', error)
    }
  }

  async function leadTo(path: string) {
    // Lifted before the navigation, so the checking state does not last while the new page loads.
    isChecking.value = false
    await router.replace(path)
  }

  async function start() {
    const isBound = await onboarding.checkDeviceBinding()
    if (isBound) {
      if (await binding.checkHasReinstallChoice()) {
        // Whoever keeps the set-up may still move the terminal before the next start.
        binding.registerBindingUpdateListener()
        return leadTo('/reinstall-choice')
      }
      // Not awaited: a slow cloud must not hold up the start, and the function catches its own
      // failures.
      void binding.reloadDeviceBindingInfo()
    } else {
      // The wipe has to end before the set-up page opens, or it could still be clearing while a
      // new set-up is under way.
      await finishWipe()
      await leadTo('/onboarding')
    }
    binding.registerBindingUpdateListener()
    void printQueue.fetchQueue().catch((error) => console.error('[Layout]', error))
    if (!isBound) return
    if (router.currentRoute.value.path === '/onboarding') return leadTo('/print')
    isChecking.value = false
    await readProfile()
  }

  let lacksProfile = false
  async function readProfile() {
    // Lowered before asking, so a link event during the question does not start a second one.
    // Without a login it stays down too, and link events then ask nothing.
    lacksProfile = false
    if (!user.isLoggedIn) return
    await user.fetchUserInfo().catch((error) => {
      console.warn('[Layout] no profile:', error)
      lacksProfile = true
    })
  }

  let subscriptions: (() => void)[] = []
  onMounted(() => {
    setTimeout(hideAppLoading, MASK_DELAY)
    subscriptions = [
      bridge.onAutoPrintQueueUpdated((update) => {
        // An update may come without isPaused; the pause state then stays as it is.
        if ('isPaused' in update && typeof update.isPaused === 'boolean') {
          printQueue.setPauseState(update.isPaused)
        }
      }),
      // After a power cut a PC is up before its network, and without a profile the menu lacks the settings.
      bridge.onConnectionStatusChanged(({ connected }) => {
        if (connected && lacksProfile) void readProfile()
      }),
    ]
    void readVersion()
    void start()
  })
  onUnmounted(() => {
    for (const unsubscribe of subscriptions) unsubscribe()
  })

  return { isChecking, appVersion }
}

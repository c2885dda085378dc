import { computed, ref } from 'vue'
import { bridge } from '../bridge'
import { toast } from '../feedback'
import { t } from '../i18n'
import { isOn } from '../is-on'
import { usePrinterStore } from '../stores/printer'

/** Long enough for a sentence that names another page. */
const READING_TIME = 5000

/** What the wizard has achieved, and the start of the queue. */
export function useCompleteStep(done: () => void) {
  const store = usePrinterStore()
  /** Until the read has ended nobody knows whether the store has printers. */
  const isReading = ref(true)
  const reading = store
    .fetchPrinters()
    .catch((error) => console.error('[Onboarding] the printers cannot be read:', error))
    .finally(() => {
      isReading.value = false
    })
  const printers = computed(() =>
    store.printers.map((printer) => ({
      id: `${printer.type} ${printer.id}`,
      name: printer.alias || printer.name,
      isActive: isOn(printer.is_active),
    })),
  )

  async function startUse() {
    await reading
    if (printers.value.some(({ isActive }) => isActive)) await resumeQueue()
    done()
  }

  return { isReading, printers, startUse }
}

async function resumeQueue() {
  try {
    const { success } = await bridge.resumeAutoPrintQueue()
    if (success) return
  } catch (error) {
    console.error('[Onboarding] the queue cannot be started:', error)
  }
  toast.warning(t('settings.autoQueueStartFailed'), READING_TIME)
}

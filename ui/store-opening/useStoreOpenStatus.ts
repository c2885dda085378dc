/*
 * Asks the cloud every two seconds from mounting on whether a new store is there, and turns the
 * state reached into a title and a text. Status 1 ends the questions and calls `onStoreReady`,
 * while 0 or a failed question counts towards a limit. Another number ends the questions and
 * leaves the text as it is. If the caller reports the store as ready, that overrides the state
 * shown and stops the timer.
 */
import { computed, onMounted, onUnmounted, ref, watch } from 'vue'
import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { CloudId } from '../../src/shared/records/cloud'
import { openStoreStatus } from '../api/merchants'
import { t } from '../i18n'
import { accepted } from './accepted'

const EVERY = 2000
/** About five minutes. */
const MOST_POLLS = 150

interface Opening {
  tenantId?: CloudId
  storeIds?: CloudId[]
  /** address of the agent that opens the store, and its path for this question */
  baseUrl?: string
  storePath?: string
  accessToken?: string
  isReady?: boolean
}

const texts = {
  begun: ['register.statusInitializing', 'register.initializingDesc'],
  processing: ['register.statusInitializing', 'register.processingDesc'],
  created: ['register.storeCreated', 'register.storeCreatedDesc'],
  late: ['register.storeOpenTimeout', 'register.storeOpenTimeoutDesc'],
} satisfies Record<string, [title: MessageKey, text: MessageKey]>

/** Asks again and again whether a new store is there. Questions may overlap; every answer counts. */
export function useStoreOpenStatus(opening: Opening, onStoreReady: () => void) {
  const state = ref<keyof typeof texts>('begun')
  const storeReady = computed(() => Boolean(opening.isReady) || state.value === 'created')
  let count = 0
  let timer: ReturnType<typeof setInterval> | undefined
  const stop = () => clearInterval(timer)

  async function poll() {
    const { tenantId, storeIds, accessToken } = opening
    // A missing id becomes NaN, which `<= 0` would let through. Nothing is counted here and the
    // timer runs on, so an id that is set later is still picked up.
    if (!(Number(tenantId) > 0)) {
      console.warn('[StoreOpening] no company to ask about')
      return
    }
    const status = await ask({
      tenant_id: tenantId as CloudId,
      ...(storeIds?.length && { store_id: storeIds }),
      ...(accessToken && { access_token: accessToken }),
    })
    // Another question may have been answered meanwhile; without this `onStoreReady` could run
    // twice.
    if (storeReady.value) return
    if (status === 1) {
      state.value = 'created'
      stop()
      onStoreReady()
    } else if (status === 0 || status === 'unknown') wait(status === 0)
    else stop()
  }

  /** The status, or that nobody could tell it. */
  async function ask(question: Parameters<typeof openStoreStatus>[0]) {
    try {
      const reply = await openStoreStatus(question, opening.baseUrl, opening.storePath)
      // Takes 1 and "1" alike. A missing status becomes NaN, which matches no case in `poll` and
      // so stops the timer.
      return Number.parseInt(String(accepted(reply, 'refused').data?.status), 10)
    } catch {
      return 'unknown'
    }
  }

  function wait(isProcessing: boolean) {
    // A question under way when the limit was reached may still answer 0, which must not bring
    // back the text for processing.
    if (state.value === 'late') return
    if (isProcessing) state.value = 'processing'
    count += 1
    if (count < MOST_POLLS) return
    state.value = 'late'
    stop()
  }

  onMounted(() => {
    if (opening.isReady) return
    timer = setInterval(poll, EVERY)
    void poll()
  })
  onUnmounted(stop)
  watch(() => opening.isReady, stop)

  const shown = computed(() => texts[storeReady.value ? 'created' : state.value])
  return {
    storeReady,
    statusTitle: computed(() => t(shown.value[0])),
    statusDesc: computed(() => t(shown.value[1])),
  }
}

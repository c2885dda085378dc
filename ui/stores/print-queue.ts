import { defineStore } from 'pinia'
import { ref } from 'vue'
import { notBuilt } from '../../src/shared/not-built'

/** The page's copy of the print board. */
export const usePrintQueueStore = defineStore('printQueue', () => {
  const isPaused = ref(false)
  const autoPrintEnabled = ref(false)

  function setPauseState(paused: boolean) {
    isPaused.value = paused
    autoPrintEnabled.value = !paused
  }

  const fetchQueue = async (options: { silent?: boolean } = {}): Promise<void> =>
    notBuilt('fetchQueue', options)

  return { isPaused, autoPrintEnabled, setPauseState, fetchQueue }
})

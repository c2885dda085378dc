import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import type { CloudId, MobilePrinter, PhotoPrinter } from '../../src/shared/records/cloud'
import type { PrinterOfflineState } from '../../src/shared/records/queue-replies'
import { getMobilePrinterList, getPhotoPrinterList } from '../api/printers'
import { getFileConfig, isUnknownDevice } from '../api/terminal'
import { askDeviceId, bridge, bridgeHas } from '../bridge'
import { keepRecord, keptRecord } from '../browser-storage'

/** `type` tells what the printer is for; the colour code of its record is gone. Never edit or send it. */
export type StorePrinter =
  (Omit<MobilePrinter, 'type'> & { type: 'mobile' }) | (PhotoPrinter & { type: 'photo' })

const text = (id: CloudId | null | undefined) => String(id ?? '')

/** The store's printers as the cloud keeps them, and which of them the patrol holds offline. */
export const usePrinterStore = defineStore('printer', () => {
  const printers = shallowRef<StorePrinter[]>([])
  const isLoading = ref(false)
  const offlineState = shallowRef<Record<string, PrinterOfflineState>>({})
  const mobilePrinters = computed(() => printers.value.filter(({ type }) => type === 'mobile'))
  const photoPrinters = computed(() => printers.value.filter(({ type }) => type === 'photo'))

  let running: Promise<StorePrinter[]> | undefined

  /** Whoever asks during a run gets that run's answer. Fails when the cloud does not answer. */
  function fetchPrinters(): Promise<StorePrinter[]> {
    running ??= load().finally(() => {
      running = undefined
      isLoading.value = false
    })
    return running
  }

  async function load(): Promise<StorePrinter[]> {
    isLoading.value = true
    try {
      const ids = await readTerminal()
      printers.value = ids?.tenant_id && ids.store_id ? await readPrinters(ids) : []
      return printers.value
    } catch (error) {
      console.error('[Printer] the printers of this store cannot be read:', error)
      throw error
    }
  }

  async function fetchOfflineState(): Promise<void> {
    if (!bridgeHas('getPrinterOfflineState')) return
    try {
      const { success, data } = await bridge.getPrinterOfflineState()
      if (success) offlineState.value = data ?? {}
    } catch (error) {
      console.warn('[Printer] which printers are offline cannot be read:', error)
    }
  }

  let isListening = false
  function setupOfflineStateListener() {
    if (isListening || !bridgeHas('onPrinterOfflineStateChanged')) return
    isListening = true
    bridge.onPrinterOfflineStateChanged(({ printerId, isOffline, reason }) => {
      const { [String(printerId)]: _, ...others } = offlineState.value
      const mark: PrinterOfflineState = { offline: true, reason, offlineAt: Date.now() }
      offlineState.value = isOffline ? { ...others, [String(printerId)]: mark } : others
    })
  }

  const isPrinterOffline = (id: CloudId | undefined) =>
    offlineState.value[text(id)]?.offline === true

  return {
    printers,
    isLoading,
    offlineState,
    mobilePrinters,
    photoPrinters,
    fetchPrinters,
    fetchOfflineState,
    setupOfflineStateListener,
    isPrinterOffline,
  }
})

/** The ids of this terminal, kept for the other screens; nothing for one that the cloud does not know. */
async function readTerminal() {
  const device = (await ownDeviceId()) || text(keptRecord('terminalInfo')?.device_unique_id)
  if (!device) return undefined
  try {
    const { data } = await getFileConfig(device)
    if (!data?.terminal_id) return undefined
    const ids = {
      terminal_id: text(data.terminal_id),
      tenant_id: text(data.tenant_id),
      store_id: text(data.store_id),
    }
    keepRecord('terminalInfo', { ...ids, device_unique_id: device })
    return ids
  } catch (error) {
    // No answer does not mean that there are no printers.
    if (!isUnknownDevice(error)) throw error
    console.warn('[Printer] this terminal is not registered')
    return undefined
  }
}

async function ownDeviceId() {
  try {
    return await askDeviceId()
  } catch (error) {
    console.warn('[Printer] the device id cannot be read:', error)
    return ''
  }
}

async function readPrinters(
  ids: Parameters<typeof getMobilePrinterList>[0],
): Promise<StorePrinter[]> {
  const [documents, photos] = await Promise.all([
    getMobilePrinterList(ids),
    getPhotoPrinterList(ids),
  ])
  return [
    ...(documents.data ?? []).map((printer) => ({ ...printer, type: 'mobile' as const })),
    ...(photos.data ?? []).map((printer) => ({ ...printer, type: 'photo' as const })),
  ]
}

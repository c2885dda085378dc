import { reactive } from 'vue'
import type { CloudId, FileConfig } from '../../src/shared/records/cloud'
import { contentOf } from '../api/sign-in'
import { getFileConfig } from '../api/terminal'
import { askDeviceId } from '../bridge'
import { keepText } from '../browser-storage'
import { t } from '../i18n'
import { useBusinessHoursStore } from '../stores/business-hours'
import { inOrder } from './in-order'

const text = (id?: CloudId | null) => String(id || '')

/** What the cloud keeps for this device, and by which ids it knows its shop. */
export function useTerminalConfig() {
  const hours = useBusinessHoursStore()
  const terminal = reactive({
    deviceId: '',
    ids: { terminal_id: '', store_id: '', tenant_id: '' },
    snapshot: null as FileConfig | null,
    /** grows with every snapshot */
    count: 0,
    /** when the snapshot was asked for, by `performance.now()` */
    askedAt: 0,
    /** the last attempt to read it had no answer */
    hasFailed: false,
  })

  async function findDevice() {
    const device = await askDeviceId().catch(() => '')
    terminal.hasFailed = !device
    if (!device) throw new Error(t('settings.getDeviceIdFailed'))
    keepText('device_unique_id', device)
    terminal.deviceId = device
  }

  const ask = inOrder()

  async function load() {
    const isNews = ask()
    const askedAt = performance.now()
    try {
      const config = contentOf(await getFileConfig(terminal.deviceId))
      if (typeof config !== 'object' || config === null || !isNews()) return
      const { terminal_id, store_id, tenant_id } = config
      Object.assign(terminal, {
        ids: {
          terminal_id: text(terminal_id),
          store_id: text(store_id),
          tenant_id: text(tenant_id),
        },
        snapshot: { ...config, ...hoursToldSince(askedAt) },
        count: terminal.count + 1,
        askedAt,
        hasFailed: false,
      })
    } catch (error) {
      console.error('[Settings] the configuration of this terminal cannot be read:', error)
      terminal.hasFailed = true
    }
  }

  let toldAt = Number.NEGATIVE_INFINITY
  /** The order server has just told the store's hours: an answer that is under way may be older. */
  const hoursWereTold = () => {
    toldAt = performance.now()
  }
  function hoursToldSince(askedAt: number): Partial<FileConfig> {
    if (toldAt < askedAt) return {}
    const { storeBusinessHoursMode, rawStoreBusinessHours } = hours
    return {
      business_hours_mode: storeBusinessHoursMode,
      business_hours: rawStoreBusinessHours ?? undefined,
    }
  }

  return { terminal, findDevice, load, hoursWereTold }
}

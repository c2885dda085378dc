import { getPrinterStatusFastUncached } from '../../modules/windows-common-utils/fast-status'
import type { PrinterWatch } from '.'

/** A printer that counts as working though the helper still calls it offline. */
export interface RecoveryOverride {
  /** milliseconds */
  startedAt: number
  /** how often Windows did not know the printer */
  missCount: number
  /** suspended: the PC that shares it is away */
  hostUnreachable: boolean
}

const MOST_MISSES = 3

const ONLINE = { state: 'normal', errorType: '', errorDetail: '', offlineKind: '' } as const

/**
 * Switched off, the setting "use printer offline" leaves Windows' record within seconds and the spooler's
 * flag, which the helper reads, after four minutes. In between the record decides.
 */
export const offlineRecovery = {
  /** Runs every 3 s, and does not wait for the pass before: all is looked up again after each query. */
  async _recoverOffline(this: PrinterWatch): Promise<void> {
    const candidates = [...this.printerStates.keys()].filter(
      (name) => this._isSetOffline(name) || this._wmiOverrides.has(name),
    )
    for (const name of candidates) {
      try {
        await this._compareWithRecord(name)
      } catch (error) {
        console.warn('[PrinterWatch] not compared with its record:', name, error)
      }
    }
  },

  _isSetOffline(this: PrinterWatch, name: string): boolean {
    const entry = this.printerStates.get(name)
    return entry?.state === 'offline' && entry.offlineKind === 'work_offline'
  },

  async _compareWithRecord(this: PrinterWatch, printer: string): Promise<void> {
    const query = await getPrinterStatusFastUncached(printer)
    if (this.stopped) return
    const override = this._wmiOverrides.get(printer)
    if (!query.success) {
      if (!override || !query.error.includes('NOT_FOUND')) return
      if (++override.missCount >= MOST_MISSES) this._releaseOverride(printer, 'not_found')
      return
    }
    const { WorkOffline } = query.data
    if (WorkOffline === undefined || WorkOffline === null || WorkOffline === '') return
    const isOffline = [true, 'True', 'true'].includes(WorkOffline)
    if (override) this._followRecord(printer, override, isOffline)
    else if (!isOffline && this._isSetOffline(printer) && !this._downHost(printer)) {
      this._refresh(printer, { ...ONLINE, source: 'wmi_recover' })
      const startedAt = Date.now()
      this._wmiOverrides.set(printer, { startedAt, missCount: 0, hostUnreachable: false })
      this._wmiOverrideLogAt.delete(printer)
      this._log('wmi_recover', { printer })
      this.emit('printer_status', { name: printer, state: 'normal', source: 'wmi_recover' })
    }
  },

  _followRecord(
    this: PrinterWatch,
    printer: string,
    override: RecoveryOverride,
    isOffline: boolean,
  ): void {
    const host = this._downHost(printer)
    if (isOffline) {
      const reason = 'work_offline_again'
      this._releaseOverride(printer, reason)
      // As the helper itself would call it: readers let jobs pass to an offline printer without a type.
      const offline = {
        state: 'offline',
        errorType: 'offline',
        offlineKind: 'work_offline',
      } as const
      this._refresh(printer, { ...ONLINE, ...offline, source: 'wmi_recover_reverted' })
      this._tellStatus(printer)
      this._log('wmi_recover_reverted', { printer, reason })
    } else if (host && !override.hostUnreachable) {
      override.hostUnreachable = true
      const kind = 'host_unreachable'
      const away = { ...ONLINE, state: 'offline', errorType: kind, offlineKind: kind } as const
      this._refresh(printer, { ...away, source: 'wmi_recover_suspended' })
      this._tellStatus(printer)
      this._log('wmi_recover_suspended', { printer, host })
    } else if (!host && override.hostUnreachable) {
      override.hostUnreachable = false
      this._refresh(printer, { ...ONLINE, source: 'wmi_recover' })
      this._tellStatus(printer)
      this._log('wmi_recover', { printer, reason: 'host_recovered' })
    } else if (!host) {
      this._refresh(printer)
    }
  },
}

import path from 'node:path'
import { app } from 'electron'
import type { CloudId } from '../../shared/records/cloud'
import type { PrinterOfflineState } from '../../shared/records/queue-replies'
import { readJsonFile, writeStateFileSync } from '../../shared/state-file'
import { safeSendToRenderer } from '../base/safe-send'
import type { PrinterHealthChecker } from '.'

/** Which printers of the store are unavailable, and why; kept in a file, shown by the page. */
export const offlineState = {
  _initOfflineStateFile(this: PrinterHealthChecker): void {
    this._offlineStateFilePath = path.join(findDataFolder(), 'printer-offline-state.json')
  },

  _loadOfflineState(this: PrinterHealthChecker): void {
    if (this._offlineStateLoaded) return
    this._offlineStateLoaded = true
    const reading = readJsonFile(this._offlineStateFilePath)
    if (reading.state === 'missing') return
    if (reading.state !== 'read') {
      const why = reading.state === 'damaged' ? reading.damage : reading.error.message
      console.error('[PrinterOffline] the marks were not read:', why)
      return
    }
    for (const [name, mark] of Object.entries(reading.value ?? {})) {
      const id = wholeId(name)
      if (id === null || mark?.offline !== true) continue
      const { reason, offlineAt } = mark
      this._offlineState.set(id, {
        offline: true,
        reason: typeof reason === 'string' ? reason : '',
        offlineAt: Number(offlineAt) || 0,
      })
    }
  },

  _saveOfflineState(this: PrinterHealthChecker): void {
    try {
      const text = JSON.stringify(this.getAllOfflineState(), null, 2)
      writeStateFileSync(this._offlineStateFilePath, text)
    } catch (error) {
      console.error('[PrinterOffline] the marks were not written:', (error as Error).message)
    }
  },

  _markPrinterOffline(this: PrinterHealthChecker, printerId?: CloudId, reason = ''): void {
    const id = wholeId(printerId)
    if (id === null) return
    this._hasFoundUnavailable = true
    const mark = this._offlineState.get(id)
    if (mark) {
      mark.reason = reason || mark.reason
      return
    }
    this._offlineState.set(id, { offline: true, reason, offlineAt: Date.now() })
    this._saveOfflineState()
    this._emitOfflineStateChange(id, true, reason)
  },

  /** What a terminal finds that is cut off itself takes no mark away. */
  _markPrinterOnline(
    this: PrinterHealthChecker,
    printerId?: CloudId,
    isTerminalOnline = true,
  ): void {
    const id = wholeId(printerId)
    if (!isTerminalOnline || id === null || !this._offlineState.delete(id)) return
    this._saveOfflineState()
    this._emitOfflineStateChange(id, false, '')
  },

  isPrinterOffline(this: PrinterHealthChecker, printerId: CloudId): boolean {
    const id = wholeId(printerId)
    return id !== null && this._offlineState.has(id)
  },

  getAllOfflineState(this: PrinterHealthChecker): Record<string, PrinterOfflineState> {
    return Object.fromEntries([...this._offlineState].map(([id, mark]) => [id, { ...mark }]))
  },

  _emitOfflineStateChange(
    this: PrinterHealthChecker,
    printerId: number,
    isOffline: boolean,
    reason: string,
  ): void {
    const change = { printerId, isOffline, reason }
    safeSendToRenderer(this.mainWindow, 'printer-offline-state-changed', change)
  },

  /**
   * The link is back, or the store is another one: what was found while the terminal was cut off counts no
   * longer, and the cloud is told everything anew. A PC is often up before its network: that takes away no
   * mark of the last run.
   */
  onTerminalReconnect(this: PrinterHealthChecker): void {
    this.invalidateCache()
    this.lastReportedState.clear()
    if (this._hasFoundUnavailable) this._forgetOfflineState()
    void this.startAnew()
  },

  _forgetOfflineState(this: PrinterHealthChecker): void {
    const ids = [...this._offlineState.keys()]
    this._offlineState.clear()
    if (ids.length) this._saveOfflineState()
    for (const id of ids) this._emitOfflineStateChange(id, false, '')
  },
}

/** The cloud gives ids as numbers and as texts; one printer has one mark. */
function wholeId(printerId: CloudId | undefined): number | null {
  const id = Number(printerId || Number.NaN)
  return Number.isInteger(id) ? id : null
}

function findDataFolder() {
  try {
    return app.getPath('userData')
  } catch {
    return process.cwd()
  }
}

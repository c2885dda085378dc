import type { PrinterWatch } from '.'
import type { HelperCommand, HelperPrinterStatus } from './types'

/** What the helper may say. It is another program: nothing in it is taken for granted. */
interface HelperEvent {
  type?: unknown
  printer?: unknown
  printers?: unknown
  deviceId?: unknown
  host?: unknown
  reachable?: unknown
  ports?: unknown
}

const SNAPSHOT_LIMIT_MS = 5000

/** The talk with the helper: one JSON object a line, in both directions. */
export const protocol = {
  /** False when there is nobody to tell it to. */
  _send(this: PrinterWatch, command: HelperCommand): boolean {
    const onFailure = ({ message }: Error) =>
      this._log('cmd_send_failed', { cmd: command.cmd, error: message })
    return this.proc?.send(command, onFailure) ?? false
  },

  /** Has the helper watch exactly these printers. */
  watch(this: PrinterWatch, printerNames: string[]): boolean {
    const printers = printerNames.map((name) => name.trim()).filter(Boolean)
    this._watchSet.clear()
    for (const name of printers) this._watchSet.add(name)
    return this._send({ cmd: 'watch', printers: [...this._watchSet] })
  },

  /** All watched printers at once. */
  async snapshot(this: PrinterWatch): Promise<HelperPrinterStatus[]> {
    if (!this.proc) throw new Error('printer-watch 未运行')
    if (!this._send({ cmd: 'snapshot' })) throw new Error('命令下发失败')
    return new Promise((resolve, reject) => {
      const take = (printers: HelperPrinterStatus[]) => {
        clearTimeout(timer)
        resolve(printers)
      }
      const timer = setTimeout(() => {
        this.off('snapshot', take)
        reject(new Error('snapshot 超时'))
      }, SNAPSHOT_LIMIT_MS)
      this.once('snapshot', take)
    })
  },

  _takeLine(this: PrinterWatch, line: string): void {
    let event: HelperEvent | null
    try {
      event = JSON.parse(line)
    } catch {
      this._log('event_parse_failed', { line: line.slice(0, 200) })
      return
    }
    try {
      this._takeEvent(event ?? {})
    } catch (error) {
      // A listener's fault must not cost the lines that follow.
      console.error('[PrinterWatch] an event was not dealt with:', error)
    }
  },

  _takeEvent(this: PrinterWatch, event: HelperEvent): void {
    const { type, deviceId, host } = event
    if (type === 'printer_status') {
      if (isStatus(event.printer)) this._takeStatus(event.printer)
    } else if (type === 'heartbeat') {
      if (isStatus(event.printer)) this._refresh(event.printer.name)
    } else if (type === 'snapshot') {
      this._takeSnapshot(Array.isArray(event.printers) ? event.printers.filter(isStatus) : [])
    } else if (type === 'probe_result' && typeof host === 'string') {
      const ports = Array.isArray(event.ports) ? event.ports : []
      this._takeHostProbe(host, Boolean(event.reachable), ports)
    } else if (type === 'device_arrived' || type === 'device_removed') {
      this.emit(type, deviceId)
    } else if (type === 'ready') {
      this._log('helper_ready', { pid: this.proc?.pid ?? 0 })
      this.emit('ready')
    }
  },
}

/** Has at least the name of a printer. */
const isStatus = (value: unknown): value is HelperPrinterStatus => {
  const name = (value as { name?: unknown } | null | undefined)?.name
  return typeof name === 'string' && name !== ''
}

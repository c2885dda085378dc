import { addressInPort, bareServerName, pcOfShare } from '../../shared/printer-host'
import type { PrinterWatch } from '.'

/** So long a host that was found away counts as that. */
const HOST_DOWN_MS = 30_000

export const hostState = {
  /** The PC or address behind a printer while the helper does not reach it, else empty. */
  _downHost(this: PrinterWatch, printer: string): string {
    const { portName = '', serverName = '' } = this.printerStates.get(printer) ?? {}
    const host = resolveWatchHost(portName, serverName, printer)
    const probe = this.hostProbes.get(host)
    const isDown = probe && !probe.reachable && Date.now() - probe.updatedAt < HOST_DOWN_MS
    return isDown ? host : ''
  },
}

/** The same rules in the same order as the helper's own: only then its probes are found. */
export const resolveWatchHost = (portName: string, serverName: string, printerName: string) =>
  pcOfShare(portName) ||
  addressInPort(portName) ||
  bareServerName(serverName) ||
  pcOfShare(printerName)

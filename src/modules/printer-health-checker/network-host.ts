import { addressInPort, bareServerName, pcOfShare } from '../../shared/printer-host'
import { WindowsCommonUtils } from '../windows-common-utils'
import type { PrinterHealthChecker } from '.'

/** Where a printer's host was found. */
export type HostSource =
  'portName_unc' | 'portName_ip' | 'serverName' | 'shareName' | 'shareName_host' | 'sysName_unc'

interface HostClues {
  portName?: string
  serverName?: string
  shareName?: string
  sysPrinterName?: string
}

const PROBE_LIMIT_MS = 2500
/** File sharing of the PC that shares a printer, and the port of a printer itself. */
const PORTS = [445, 9100]

/** The PC or the address behind a network printer. */
export const networkHost = {
  _extractNetworkHost(
    this: PrinterHealthChecker,
    { portName = '', serverName = '', shareName = '', sysPrinterName = '' }: HostClues,
  ): string | null {
    const finds: [HostSource, string][] = [
      ['portName_unc', pcOfShare(portName)],
      ['portName_ip', addressInPort(portName)],
      ['serverName', serverName.length > 2 ? bareServerName(serverName) : ''],
      ['shareName', pcOfShare(shareName)],
      ['shareName_host', /^[\w.-]{3,}$/.test(shareName) ? shareName : ''],
      ['sysName_unc', pcOfShare(sysPrinterName)],
    ]
    const [source, host] = finds.find(([, found]) => found) ?? []
    this._lastHostSource = source
    return host ?? null
  },

  /** Both ports at once: a host that is away costs one time limit. */
  async _isHostReachable(this: PrinterHealthChecker, host: string): Promise<boolean> {
    const answers = await Promise.all(
      PORTS.map((port) => this._testNetworkConnection(host, port, PROBE_LIMIT_MS)),
    )
    this._log('log', `host ${host} (${this._lastHostSource}):`, answers)
    return answers.includes(true)
  },

  async _testNetworkConnection(
    this: PrinterHealthChecker,
    host: string,
    port = 9100,
    timeout = 3000,
  ): Promise<boolean> {
    const { success, open } = await WindowsCommonUtils.testNetworkConnection(host, port, timeout)
    return success && open
  },
}

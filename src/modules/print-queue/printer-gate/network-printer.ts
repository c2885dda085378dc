import { t } from '../../../shared/message-lookup'
import { pcOfShare } from '../../../shared/printer-host'
import { LOG_ACTIONS } from '../../base/local-logger'
import { logError } from '../../base/log-helpers'
import { WindowsCommonUtils } from '../../windows-common-utils'

export type NetworkTestResult = { success: true } | { success: false; error: string }

const NETWORK_PORT = /^(\\\\|ip_|\d{1,3}(\.\d{1,3}){3}|wsd|tcp|https?|lpr|jetdirect)/i

const ADDRESS = /^\d{1,3}(\.\d{1,3}){3}$/
const HOST_NAME = /^(?=.{1,63}$)[a-z\d\u4e00-\u9fa5]([a-z\d\u4e00-\u9fa5-]*[a-z\d\u4e00-\u9fa5])?$/i

const TIMEOUT_MS = 3000
const PRINTER_PORT = 9100
const SHARING_PORT = 445
/** for ports in URL form that name none */
const SCHEME_PORTS: Readonly<Record<string, number>> = { 'http:': 80, 'https:': 443, 'lpr:': 515 }

/** Printers behind a network port of Windows, and whether their host answers. */
export const networkPrinter = {
  _isNetworkPrinter(portName: string): boolean {
    return NETWORK_PORT.test(portName)
  },

  /** Never fails. A port that names no host to test counts as connected. */
  async _checkNetworkPrinterConnection(portName: string): Promise<NetworkTestResult> {
    try {
      const { host, port, isShared } = addressOf(portName)
      if (!ADDRESS.test(host) && !HOST_NAME.test(host)) return { success: true }
      const answer = await WindowsCommonUtils.testNetworkConnection(host, port, TIMEOUT_MS)
      if (answer.open) return { success: true }
      return { success: false, error: isShared ? sharerIsAway(host) : explain(host, answer.reason) }
    } catch (error) {
      const text = '[AutoPrintQueueHandlerV2] 网络打印机连接测试异常:'
      logError(LOG_ACTIONS.GATE_PROBE, text, error)
      return { success: true }
    }
  },
}

/** The host is empty where the port's name hides it. */
function addressOf(portName: string): { host: string; port: number; isShared?: boolean } {
  const sharer = pcOfShare(portName)
  if (sharer) return { host: sharer, port: SHARING_PORT, isShared: true }
  if (/^wsd/i.test(portName)) return { host: '', port: PRINTER_PORT }
  if (portName.includes('://')) {
    const { hostname, port, protocol } = new URL(portName)
    return { host: hostname, port: Number(port) || (SCHEME_PORTS[protocol] ?? PRINTER_PORT) }
  }
  const [host = '', port = ''] = portName.replace(/^ip_/i, '').split(':')
  return { host, port: Number.parseInt(port, 10) || PRINTER_PORT }
}

const sharerIsAway = (host: string) =>
  `共享打印机的主机"${host}"未开机或网络不通，请先开启共享该打印机的电脑`

function explain(host: string, reason: string | undefined) {
  switch (reason) {
    case 'timeout':
      return t('main.terr.networkTimeout', { host })
    case 'ECONNREFUSED':
      return `网络打印机(${host})未响应，可能已关机`
    case 'ENOTFOUND':
      return `找不到打印机地址(${host})，请检查打印机IP设置`
    case 'EHOSTUNREACH':
      return t('main.terr.networkUnreachable', { host })
    case 'ENETUNREACH':
      return '电脑网络不通，请检查网线或WiFi连接'
    default:
      return `网络打印机(${host})连接失败，请检查打印机是否开机`
  }
}

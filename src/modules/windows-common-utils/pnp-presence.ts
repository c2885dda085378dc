import { askThroughCache, askTogether, caches, printerKey } from './caches'
import { executePowerShell } from './command-runners'
import { runScript } from './script-host'
import type { PnpStatus } from './types'

const TIME_LIMIT_MS = 8000
/** The problem code of a device that is not there. */
const PHANTOM = 45

interface Device {
  Status?: string | null
  FriendlyName?: string | null
  Problem?: number | null
}

type Names = { success: true; names: string[] } | { success: false; error: string }
type Devices = { success: true; devices: Device[] } | { success: false; error: string }

/** The lists are the same for every printer: those who ask meanwhile share one. */
const presentNames = new Map<string, Promise<Names>>()
const allDevices = new Map<string, Promise<Devices>>()

const PRESENT_DEVICES = `On Error Resume Next
Set service = GetObject("winmgmts:{impersonationLevel=impersonate}!\\\\.\\root\\cimv2")
If Err.Number <> 0 Then WScript.Quit 1
Set devices = service.ExecQuery("SELECT Name FROM Win32_PnPEntity WHERE PNPClass = 'Printer'", "WQL", 32)
If Err.Number <> 0 Then WScript.Quit 1
names = ""
For Each device In devices
  deviceName = ""
  deviceName = Trim("" & device.Name)
  If deviceName <> "" Then names = names & deviceName & vbCrLf
Next
Set files = CreateObject("Scripting.FileSystemObject")
Set answer = files.CreateTextFile(WScript.ScriptFullName & ".out", True, True)
answer.Write names
answer.Close
`

const ALL_DEVICES = `$found = @(Get-PnpDevice -Class Printer -ErrorAction SilentlyContinue |
  Select-Object Status, FriendlyName, Problem)
ConvertTo-Json -InputObject $found -Compress`

/** Is the printer's device present, or only remembered by Windows? */
export function getPrinterPnPStatus(printerName: string): Promise<PnpStatus> {
  const { _printerPnPCache: cache, _printerPnPCacheTTL: timeToLive } = caches
  const key = `pnp_${printerKey(printerName)}`
  return askTogether(caches._printerPnPInflight, key, () =>
    askThroughCache(cache, timeToLive, key, () => _getPrinterPnPStatusInternal(printerName)),
  )
}

/** Nothing less says that a printer is gone. */
export const isNotConnected = ({ success, matched, isPhantom }: PnpStatus) =>
  success && matched && isPhantom

async function _getPrinterPnPStatusInternal(printerName: string): Promise<PnpStatus> {
  const target = printerKey(printerName)
  // A device that is gone is never among the present ones.
  const present = await askTogether(presentNames, '', _getPnPPresentNamesFast)
  if (present.success && present.names.includes(target)) {
    const device = { status: 'OK', problem: 0, matchedName: printerName }
    return { success: true, matched: true, isPhantom: false, ...device, via: 'cscript' }
  }
  const all = await askTogether(allDevices, '', readAllDevices)
  if (!all.success) return { ...all, matched: false, isPhantom: false }
  const matches = all.devices.filter((each) => printerKey(each.FriendlyName ?? '') === target)
  // Windows remembers a printer once more for each port that it was ever plugged into.
  const match = matches.find((each) => !isRemembered(each)) ?? matches[0]
  if (!match) return { success: true, matched: false, isPhantom: false }
  return {
    success: true,
    matched: true,
    isPhantom: isRemembered(match),
    status: match.Status?.trim() ?? '',
    problem: match.Problem ?? null,
    matchedName: match.FriendlyName?.trim(),
  }
}

/** Its device is not there. */
const isRemembered = ({ Status, Problem }: Device) =>
  Problem === PHANTOM || Status?.trim().toLowerCase() === 'unknown'

/** An empty list is no answer: it cannot be told from a query that was held back. */
export async function _getPnPPresentNamesFast(): Promise<Names> {
  const run = await runScript('pnp', PRESENT_DEVICES, TIME_LIMIT_MS)
  if (!run.success) return { success: false, error: run.error }
  const names = run.answer.split('\n').map(printerKey).filter(Boolean)
  return names.length > 0 ? { success: true, names } : { success: false, error: 'PnP 枚举为空' }
}

async function readAllDevices(): Promise<Devices> {
  const run = await executePowerShell(ALL_DEVICES, { timeout: TIME_LIMIT_MS })
  if (!run.success) return { success: false, error: run.error || 'PowerShell 查询失败' }
  const output = run.stdout.trim()
  if (!output) return { success: false, error: 'PnP 查询无输出' }
  try {
    const devices = [JSON.parse(output)].flat() as Device[]
    const named = devices.filter((device) => device?.FriendlyName)
    if (named.length > 0) return { success: true, devices: named }
    return { success: false, error: 'PnP 设备列表为空' }
  } catch {
    return { success: false, error: 'PnP 输出解析失败' }
  }
}

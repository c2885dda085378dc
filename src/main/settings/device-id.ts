import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { runShellLine } from '../../modules/base/windows-command'

const ATTEMPTS = 2

const QUERY =
  '%windir%\\System32\\REG.exe QUERY HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography /v MachineGuid'
const QUERY_AS_64_BIT = `%windir%\\sysnative\\cmd.exe /c ${QUERY}` as const

let deviceId: string | undefined
let loading: Promise<string> | undefined

/** The device id, once a load of this run has succeeded. */
export function getDeviceId(): string | undefined {
  return deviceId
}

/**
 * The terminal's identity towards the cloud. Terminals are bound to their stores by it, so the way it
 * is made must never change. All callers of a run share one load, also when it has failed.
 */
export function getDeviceUniqueId(): Promise<string> {
  loading ??= load()
  return loading
}

export function isValidDeviceId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}

async function load() {
  deviceId = loadDeviceIdFromFile()
  if (deviceId) return deviceId
  let fault = ''
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    try {
      deviceId = await fetchMachineId()
      saveDeviceIdToFile(deviceId)
      return deviceId
    } catch (error) {
      fault = (error as Error).message
      console.warn(`[Device] Attempt ${attempt} to read the machine's id failed:`, fault)
    }
  }
  const message = `无法获取机器唯一ID（MachineGuid），已重试 ${ATTEMPTS} 次。最后错误: ${fault || '未知'}`
  console.error('[Device]', message)
  throw new Error(message)
}

const cacheFile = () => path.join(app.getPath('userData'), '.device_unique_id')

function loadDeviceIdFromFile(): string | undefined {
  const file = cacheFile()
  if (!fs.existsSync(file)) return undefined
  try {
    const id = fs.readFileSync(file, 'utf8').trim()
    if (isValidDeviceId(id)) return id
    console.warn('[Device] Not a device id, deriving it again:', id)
    fs.rmSync(file, { force: true })
  } catch (error) {
    console.warn('[Device] The stored id is of no use:', error)
  }
  return undefined
}

function saveDeviceIdToFile(id: string) {
  try {
    fs.writeFileSync(cacheFile(), id)
  } catch (error) {
    console.warn('[Device] The id was not stored; the next start derives it again:', error)
  }
}

async function fetchMachineId(): Promise<string> {
  const result = await (isMixedArch() ? runShellLine(QUERY_AS_64_BIT) : runShellLine(QUERY))
  if (!result.success) throw new Error(result.error)
  return hashGuid(exposeRegResult(result.stdout))
}

/** A 32-bit program on 64-bit Windows sees a registry without the machine's id. */
function isMixedArch() {
  return process.arch === 'ia32' && 'PROCESSOR_ARCHITEW6432' in process.env
}

function exposeRegResult(output: string): string {
  const guid = output.split('REG_SZ')[1]?.replace(/\s/g, '').toLowerCase()
  if (!guid) throw new Error(`无法解析 MachineGuid 输出: ${output}`)
  return guid
}

const hashGuid = (guid: string) => createHash('sha256').update(guid).digest('hex')

import type { CloudId, FileConfig } from '../../src/shared/records/cloud'
import { apiPost, apiRequest } from './client'
import { isLoginRefused } from './request-error'

/** Part of the refusal for a device that the cloud does not know. */
const UNKNOWN_DEVICE = '终端记录不存在'
export const isUnknownDevice = (error: unknown) => String(error).includes(UNKNOWN_DEVICE)

/**
 * Whose terminal this is, and how it is set. The question needs no login, and one that has ended, as after a
 * power cut, must not hide the answer.
 */
export async function getFileConfig(device?: string | null) {
  const method = 'POST'
  const body = JSON.stringify({ device_unique_id: device || null })
  const ask = (isAnonymous: boolean) =>
    apiRequest<FileConfig>('/print/file-config/get-config', { method, body, isAnonymous })
  return ask(false).catch((error) => {
    if (isLoginRefused(error)) return ask(true)
    throw error
  })
}

export const saveFileConfig = (body: object) => apiPost('/print/file-config/save-config', body)

/** The device and one switch, or its close password. */
export const saveSwitchConfig = (body: object) =>
  apiPost('/print/file-config/save-switch-config', body)

export const appUnbindTerminal = (device: string) =>
  apiPost('/print/terminal-unbind/app-unbind', { device_unique_id: device })

export const reinstallUnbindTerminal = (device: string, tenantId: CloudId, storeId: CloudId) =>
  apiPost('/print/terminal-unbind/reinstall-unbind', {
    device_unique_id: device,
    tenant_id: tenantId,
    store_id: storeId,
  })

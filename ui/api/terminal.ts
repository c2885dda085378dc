import type { CloudId, FileConfig } from '../../src/shared/records/cloud'
import { apiPost } from './client'

/** Part of the refusal for a device that the cloud does not know. */
const UNKNOWN_DEVICE = '终端记录不存在'
export const isUnknownDevice = (error: unknown) => String(error).includes(UNKNOWN_DEVICE)

export const getFileConfig = (device?: string | null) =>
  apiPost<FileConfig>('/print/file-config/get-config', { device_unique_id: device || null })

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

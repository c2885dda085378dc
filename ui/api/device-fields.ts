import { bridge } from '../bridge'

export interface DeviceFields {
  device_unique_id: string
  computer_name: string
  os_type: string
}

/** Who this PC is, for the requests that tie it to an account; nothing when the main process cannot tell. */
export async function getDeviceFields(): Promise<Partial<DeviceFields>> {
  try {
    const { success, deviceInfo } = await bridge.getDeviceInfo()
    if (!success || !deviceInfo) return {}
    const { device_unique_id = '', computer_name = '', os_type = '' } = deviceInfo
    return { device_unique_id, computer_name, os_type }
  } catch (error) {
    console.error('[API] who this PC is cannot be read:', error)
    return {}
  }
}

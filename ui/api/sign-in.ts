import type { ApiEnvelope, CloudId } from '../../src/shared/records/cloud'
import { bridge } from '../bridge'
import { keepRecord } from '../browser-storage'
import { apiPost } from './client'
import { API_CONFIG } from './config'
import { getDeviceFields } from './device-fields'
import type { Credentials, LoginResponse, SmsCredentials } from './records'
import { applyServerSwitches, readSwitchFields } from './switches'

/** Some replies carry their content beside the envelope's fields instead of in `data`. */
export const contentOf = <Content>(reply: ApiEnvelope<Content>): Content =>
  reply.data ?? (reply as Content)

export const tokenOf = (result: LoginResponse) => result.token || result.access_token || ''

export const login = (credentials: Credentials) =>
  signIn('/auth/auto-auth/login', {
    ...credentials,
    force_bind: credentials.force_bind ? 1 : 0,
  })

export const loginBySmsApi = ({ phone, sms_code, store_id, force_bind }: SmsCredentials) =>
  signIn('/auth/auto-auth/login-by-sms', {
    phone,
    sms_code,
    store_id: store_id ?? 0,
    force_bind: force_bind ? 1 : 0,
  })

/** Signs in and ties this PC to the account's store. */
export const registerDeviceLogin = (credentials: Credentials) =>
  register('/auth/auto-auth/login', credentials)

export const registerDeviceBySmsLogin = ({ phone, sms_code, store_id }: SmsCredentials) =>
  register('/auth/auto-auth/login-by-sms', { phone, sms_code, store_id })

interface Binding {
  device_unique_id?: string
  tenant_id?: CloudId | null
  store_id?: CloudId | null
  computer_name?: string
  os_type?: string
}
interface BoundTerminal {
  terminal_id?: CloudId
  tenant_id?: CloudId
  store_id?: CloudId
  switch_config?: LoginResponse['switch_config']
}

/** Ties this PC to a store without a login. */
export async function bindTerminal(binding: Binding) {
  const { device_unique_id = '', computer_name = '', os_type = '' } = binding
  const { fields, localConfigOk } = await readSwitchFields()
  const reply = await apiPost<BoundTerminal>('/print/terminal-bind/bind', {
    device_unique_id,
    tenant_id: numberOf(binding.tenant_id),
    store_id: numberOf(binding.store_id),
    computer_name,
    os_type,
    ...fields,
  })
  await applyServerSwitches(contentOf(reply).switch_config, localConfigOk)
  return reply
}

async function register(path: string, credentials: object) {
  const [device, switches] = await Promise.all([getDeviceFields(), readSwitchFields()])
  const body = { ...credentials, ...device, ...switches.fields, confirm_register: true }
  const reply = await apiPost<LoginResponse>(path, body)
  await applyServerSwitches(contentOf(reply).switch_config, switches.localConfigOk)
  return reply
}

async function signIn(path: string, credentials: object) {
  const [device, switches] = await Promise.all([getDeviceFields(), readSwitchFields()])
  const body = { ...credentials, ...device, ...switches.fields }
  const reply = await apiPost<LoginResponse>(path, body)
  const result = contentOf(reply)
  await applyServerSwitches(result.switch_config, switches.localConfigOk)
  if (tokenOf(result)) await recordTerminal(result, device.device_unique_id)
  return reply
}

/** Notes which terminal this is, for the page and for the uninstall helper. Never fails. */
export async function recordTerminal(result: LoginResponse, device = '') {
  const { user, uninstall_token = '' } = result
  try {
    keepRecord('terminalInfo', {
      terminal_id: String(result.terminal_id ?? user?.terminal_id ?? ''),
      tenant_id: String(user?.tenant_id ?? ''),
      store_id: String(user?.store_id ?? ''),
      device_unique_id: device,
    })
    await bridge.saveUninstallConfig({
      device_unique_id: device,
      uninstall_token: String(uninstall_token),
      tenant_id: numberOf(user?.tenant_id),
      store_id: numberOf(user?.store_id),
      api_base_url: API_CONFIG.FULL_BASE_URL,
    })
  } catch (error) {
    console.error('[API] the terminal of this login could not be noted:', error)
  }
}

const numberOf = (id: unknown) => Number(id) || 0

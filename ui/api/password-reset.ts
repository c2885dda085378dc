import type { CloudId } from '../../src/shared/records/cloud'
import { whenAboveZero } from './account'
import { apiPost } from './client'
import type { ResetChoice, ResetTarget } from './records'

const reset = <Data = unknown>(operation: string, body: object) =>
  apiPost<Data>(`/auth/password-reset/${operation}`, body)

/** The accounts whose password a phone may set anew. */
export const queryResetTargets = (phone: string, tenantId?: CloudId, device?: string) =>
  reset<{ targets?: ResetTarget[]; auto_select?: ResetChoice | null }>('query-reset-targets', {
    phone,
    ...whenAboveZero('tenant_id', tenantId),
    ...(device && { device_unique_id: device }),
  })

export const sendResetSmsCode = (
  phone: string,
  captchaId: string,
  selectedIndex: number[],
  tenantId?: CloudId,
) =>
  reset('send-sms-code', {
    phone,
    captcha_id: captchaId,
    selected_index: selectedIndex,
    ...whenAboveZero('tenant_id', tenantId),
  })

export const verifyResetSmsCode = (phone: string, code: string) =>
  reset<{ phone_token?: string }>('verify-sms-code', { phone, code })

export const resetPasswordByPhone = (
  phoneToken: string,
  newPassword: string,
  confirmation: string,
  tenantId?: CloudId,
  storeId?: CloudId,
) =>
  reset('reset-password-by-phone', {
    phone_token: phoneToken,
    new_password: newPassword,
    confirm_password: confirmation,
    tenant_id: tenantId ?? 0,
    store_id: storeId ?? 0,
  })

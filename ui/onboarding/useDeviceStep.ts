/*
 * Confirms the chosen store, then ties this PC to it by one of two ways: binding directly, or
 * signing in with the new store's account and binding afterwards if no terminal is known yet. The
 * ids are converted first and read from the shared onboarding state only after that. A successful
 * binding is kept as terminalInfo, from which the printer steps take their ids.
 */
import { computed } from 'vue'
import type { DeviceFields } from '../api/device-fields'
import { bindTerminal, contentOf } from '../api/sign-in'
import { bridge, bridgeHas } from '../bridge'
import { keepRecord, keptRecord } from '../browser-storage'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { useOnboardingStore } from '../stores/onboarding'
import { useUserStore } from '../stores/user'
import { usePlatformIds } from './usePlatformIds'

export interface DeviceStepProps {
  storeName: string
  companyName: string
  username: string
  password: string
  /** binds this PC to a store that the merchant had; else signs in with the account of the new one */
  fromLogin: boolean
}

type Place = { tenantId: number; storeId: number }

/** Ties this PC to the chosen store, so that the store's orders reach it. */
export function useDeviceStep(props: DeviceStepProps, onBound: () => void) {
  const onboarding = useOnboardingStore()
  const user = useUserStore()
  const { tenantConfirmData, storeBindData } = onboarding
  const ids = usePlatformIds()
  // A name passed in by the page wins; an empty one falls back to the shared state.
  const storeName = computed(() => props.storeName || storeBindData.selectedStoreName)
  const companyName = computed(() => props.companyName || tenantConfirmData.selectedTenantName)

  async function confirm() {
    // Must end before ids.current() is read, or the binding would use the ids from before the
    // conversion. It does not reject, so it can stand outside the try.
    await ids.resolve()
    try {
      if (!(await onboarding.confirmStoreBind())) return
      const place = ids.current()
      if (place.tenantId <= 0 || place.storeId <= 0) {
        toast.warning(t('onboarding.confirmTenantStoreInfo'))
        return
      }
      // Required on both ways, so a PC without an id stops here, before any login is sent.
      const device = await readDevice()
      if (!device.device_unique_id) {
        toast.error(t('onboarding.deviceInfoMissing'))
        return
      }
      if (props.fromLogin) await bindHere(device, place)
      else if (!(await signIn(place))) return
      // Lowered only on success: after a failure the next try still sends confirm_register as
      // true.
      storeBindData.needRegisterDevice = false
      const done = props.fromLogin ? 'deviceConfirmSuccess' : 'deviceRegisterSuccess'
      toast.success(t(`onboarding.${done}`))
      onBound()
    } catch (error) {
      toast.error(reasonOf(error, t('onboarding.deviceConfirmFailed')))
    }
  }

  /** Signs in with the new store's account. False when this PC does not belong to the store after it. */
  async function signIn({ tenantId, storeId }: Place): Promise<boolean> {
    const isNew = storeBindData.needRegisterDevice
    const outcome = await user.login({
      username: props.username || storeBindData.username,
      password: props.password || storeBindData.password,
      tenant_id: tenantId,
      store_id: storeId,
      confirm_register: isNew,
    })
    // An answer with need_register_device is no failure here. The login goes on to the binding
    // below, which then has to succeed.
    const isUnbound = 'need_register_device' in outcome
    if (!isUnbound && !('success' in outcome && outcome.success)) {
      toast.error(t(isNew ? 'message.registerDeviceFailed' : 'login.loginFailed'))
      return false
    }
    // With a terminal_id on record there is nothing left to bind.
    if (keptRecord('terminalInfo')?.terminal_id) return true
    try {
      const device = await readDevice()
      if (!device.device_unique_id) throw new Error()
      await bindHere(device, { tenantId, storeId })
    } catch (error) {
      console.error('[DeviceStep] 补充获取 terminal_id 失败:', error)
      if (isUnbound) toast.error(reasonOf(error, t('message.registerDeviceFailed')))
      // After a full login a failed binding is only logged and the step still succeeds. When the
      // answer asked for registration, the same failure is shown and ends the step.
      return !isUnbound
    }
    return true
  }

  return { storeName, companyName, resolveIds: ids.resolve, confirm }
}

/**
 * Gives an empty object when the bridge lacks the call or returns no device, so callers need only
 * check device_unique_id.
 */
async function readDevice(): Promise<Partial<DeviceFields>> {
  if (!bridgeHas('getDeviceInfo')) return {}
  return (await bridge.getDeviceInfo()).deviceInfo ?? {}
}

async function bindHere(device: Partial<DeviceFields>, { tenantId, storeId }: Place) {
  const { device_unique_id, computer_name, os_type } = device
  const bound = contentOf(
    await bindTerminal({
      device_unique_id,
      tenant_id: tenantId,
      store_id: storeId,
      computer_name,
      os_type,
    }),
  )
  // Without a terminal_id the former record stays untouched. Ids missing from the answer are
  // filled with the ones that were sent.
  if (bound.terminal_id) {
    keepRecord('terminalInfo', {
      terminal_id: bound.terminal_id,
      tenant_id: bound.tenant_id || tenantId,
      store_id: bound.store_id || storeId,
    })
  }
  // Sent even when no terminal_id came back; the record is written first, so listeners read the
  // new one.
  window.dispatchEvent(new Event('device-binding-updated'))
}

import type { AppBridge } from '../src/preload/app-bridge'

/**
 * The page's one way to the main process. What the bridge lacks, as all of it in an ordinary browser, is a
 * failed request; an event that it cannot bring is never heard of.
 */
export const bridge = new Proxy({} as AppBridge, {
  get(_target, name: string) {
    const member = window.appBridge?.[name as keyof AppBridge]
    if (member) return member
    if (name.startsWith('on')) return () => () => {}
    return () => Promise.reject(new Error(`the bridge has no ${name}`))
  },
})

/** For a request that is left out, not failed, where the bridge lacks it. */
export const bridgeHas = (name: keyof AppBridge) => window.appBridge?.[name] !== undefined

/** The id by which the cloud knows this PC; empty when the main process cannot tell. */
export async function askDeviceId(): Promise<string> {
  const { success, deviceInfo } = await bridge.getDeviceInfo()
  return (success && deviceInfo?.device_unique_id) || ''
}

import type { AppBridge } from '../src/preload/app-bridge'

/**
 * The page's one way to the main process. What the bridge lacks, as all of it in an ordinary browser, is a
 * failed request; an event that it cannot bring is never heard of.
 */
export const bridge = new Proxy({} as AppBridge, {
  get(_target, name: string) {
    const member = window.appBridge?.[name as keyof AppBridge]
    const isEvent = name.startsWith('on')
    if (member) return isEvent ? answeringNothing(member as Listen) : member
    if (isEvent) return () => () => {}
    return () => Promise.reject(new Error(`the bridge has no ${name}`))
  },
})

type Listen = (...values: unknown[]) => unknown

/**
 * What a listener gives back crosses over to the preload script. A reactive object cannot: the call fails,
 * and all who listen after it hear nothing.
 */
const answeringNothing =
  (listen: Listen): Listen =>
  (...values) =>
    listen(
      ...values.map((value) =>
        typeof value === 'function' ? (...told: unknown[]) => void value(...told) : value,
      ),
    )

/** For a request that is left out, not failed, where the bridge lacks it. */
export const bridgeHas = (name: keyof AppBridge) => window.appBridge?.[name] !== undefined

/** The id by which the cloud knows this PC; empty when the main process cannot tell. */
export async function askDeviceId(): Promise<string> {
  const { success, deviceInfo } = await bridge.getDeviceInfo()
  return (success && deviceInfo?.device_unique_id) || ''
}

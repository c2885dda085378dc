import { getFileConfig, isUnknownDevice } from '../api/terminal'
import { askDeviceId, bridge } from '../bridge'
import { hasValidOnboardingTenant } from '../browser-storage'
import { pause } from '../pause'

/** A terminal that was set up does not wait longer for a cloud that may be away. */
const PATIENCE = 2500

/** The guard's answer, once there is one. */
let known: boolean | undefined
/** Counts the resets: a check that began before one says nothing any more. */
let round = 0
let running: Promise<boolean> | undefined

/** Sets the answer for all navigations to come. */
export function resetOnboardingCache(isSetUp = true) {
  known = isSetUp
  round += 1
  running = undefined
}

/** The guard's question, answered once for the life of the page. */
export const isOnboardingDone = async () => known ?? isTerminalSetUp()

/** Whether this terminal belongs to a store. Whoever asks during a check joins it. */
export function isTerminalSetUp(): Promise<boolean> {
  running ??= check()
  return running
}

async function check(): Promise<boolean> {
  const mine = round
  const remember = (answer: boolean) => {
    if (mine === round) known ??= answer
    return answer
  }
  const end = () => {
    if (mine === round) running = undefined
  }
  const wasSetUp = await hasMarker()
  if (wasSetUp && hasValidOnboardingTenant()) {
    end()
    return remember(true)
  }
  const answer = isBoundInCloud().then(remember, (error) => {
    if (!isUnknownDevice(error)) {
      console.warn('[Router] the cloud cannot tell whether this terminal is set up:', error)
      // Without an answer a working terminal goes on working, and the next navigation asks again.
      return wasSetUp || remember(false)
    }
    console.log('[Router] this terminal belongs to no store yet')
    return remember(false)
  })
  void answer.finally(end)
  return wasSetUp ? Promise.race([answer, pause(PATIENCE).then(() => true)]) : answer
}

async function hasMarker() {
  try {
    return await bridge.getOnboardingCompleted()
  } catch (error) {
    console.warn('[Router] the marker of a finished set-up cannot be read:', error)
    return false
  }
}

async function isBoundInCloud(): Promise<boolean> {
  const device = await askDeviceId()
  if (!device) return false
  const { data } = await getFileConfig(device)
  if (!data?.terminal_id || !data.store_id) return false
  void bridge.setOnboardingCompleted().catch(() => {})
  return true
}

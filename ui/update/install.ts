import { bridge } from '../bridge'
import { confirmed, reasonOf } from '../feedback'
import { t } from '../i18n'

export type Installation =
  | { outcome: 'started' | 'postponed' }
  /** no installer lies on disk; `reason` when not even that could be asked */
  | { outcome: 'missing'; reason?: string }
  | { outcome: 'refused'; reason: string }

/** How many order numbers a person wants to read before deciding. */
const MOST_NAMED = 5

/**
 * Hands over to the downloaded installer, wherever the operator asked for it. Running prints are cut off
 * only when he says so. `onLaunch` runs once nothing stands in the way.
 */
export async function installUpdate(onLaunch = () => {}): Promise<Installation> {
  let isAsking = true
  try {
    const info = await bridge.getColdUpdateInfo()
    isAsking = false
    if (!info?.filePath) return { outcome: 'missing' }
    if (!(await mayCutOffPrints())) return { outcome: 'postponed' }
    onLaunch()
    const reply = await bridge.applyColdUpdate(info.filePath, info.version)
    if (reply.success !== false) return { outcome: 'started' }
    return { outcome: 'refused', reason: reply.error || t('common.unknownError') }
  } catch (error) {
    const reason = reasonOf(error, t('common.unknownError'))
    return { outcome: isAsking ? 'missing' : 'refused', reason }
  }
}

/** Who cannot tell whether something prints is not sure that nothing does. */
async function mayCutOffPrints(): Promise<boolean> {
  const { success, blocked, processingCount, queuingCount, orderNos } =
    await bridge.checkUpdateTaskGate()
  if (success && !blocked) return true
  const named = orderNos.slice(0, MOST_NAMED).join(', ')
  const more = orderNos.length - MOST_NAMED
  const orders = [named, more > 0 && t('update.moreOrderNos', { n: more })].filter(Boolean)
  return confirmed({
    title: t('update.gateTitle'),
    text: [
      ...(success
        ? [t('update.gateSummary', { processing: processingCount, queuing: queuingCount })]
        : []),
      t('update.gateWarningTitle'),
      ...(orders.length ? [`${t('update.involvedOrderNos')}: ${orders.join(' ')}`] : []),
    ].join('\n'),
    yes: t('update.gateForceNow'),
    no: t('update.gateWaitAndUpdate'),
    type: 'warning',
    isDangerous: true,
  })
}

/** A failure of the installation, for the operator. */
export const refusalOf = (reason: string) => `${t('update.startInstallFailed')}: ${reason}`

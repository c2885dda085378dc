import { abnormalPrinters } from './abnormal-printers'
import { printerBreaker } from './breaker'
import { gateDecision } from './decision'
import { printerErrorText } from './error-text'
import { gateProbe } from './gate-probe'
import { gateLog } from './log'
import { networkPrinter } from './network-printer'
import { printerNotices } from './notices'
import { printerFailure } from './printer-failure'
import { submissionCheck } from './submission-check'
import { gateWarmUp } from './warm-up'

export { isWatchSourceActive } from './offline-flag'

/** All that stands between an order and a printer that cannot print it. */
export const gateGroups = [
  gateDecision,
  gateProbe,
  gateWarmUp,
  gateLog,
  submissionCheck,
  networkPrinter,
  printerBreaker,
  abnormalPrinters,
  printerFailure,
  printerNotices,
  printerErrorText,
] as const

import type { MethodsOf } from '../../shared/attach-methods'
import { dataFetch } from './data-fetch'
import { installedPrinters } from './installed-printers'
import { networkHost } from './network-host'
import { offlineState } from './offline-state'
import { patrol } from './patrol'
import { printerCheck } from './printer-check'
import { probe } from './probe'
import { report } from './report'
import { statusConfirmation } from './status-confirmation'
import { statusVerdicts } from './status-verdicts'
import { watchProbe } from './watch-probe'
import { windowsProbe } from './windows-probe'

/** The methods of the health checker, one group a concern. A new group needs its line here. */
export const groups = [
  offlineState,
  probe,
  watchProbe,
  windowsProbe,
  networkHost,
  statusVerdicts,
  statusConfirmation,
  dataFetch,
  installedPrinters,
  printerCheck,
  report,
  patrol,
] as const

export type CheckerMethods = MethodsOf<typeof groups>

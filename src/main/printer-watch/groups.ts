import type { MethodsOf } from '../../shared/attach-methods'
import { hostState } from './host-state'
import { lateReports } from './late-reports'
import { log } from './log'
import { offlineRecovery } from './offline-recovery'
import { pool } from './pool'
import { protocol } from './protocol'
import { readers } from './readers'
import { source } from './source'
import { sourceHealth } from './source-health'
import { supervision } from './supervision'

/** The methods of the client, one group a concern. A new group needs its line here. */
export const groups = [
  source,
  supervision,
  protocol,
  pool,
  readers,
  offlineRecovery,
  lateReports,
  hostState,
  sourceHealth,
  log,
] as const

export type WatchMethods = MethodsOf<typeof groups>

import type { MethodsOf } from '../../shared/attach-methods'
import { cachedState } from './cached-state'
import { checkState } from './check-state'
import { checkpoint } from './checkpoint'
import { download } from './download'
import { downloadFolder } from './download-folder'
import { installation } from './installation'
import { manifestCheck } from './manifest-check'
import { packages } from './packages'
import { pageEvents } from './page-events'
import { platformRequests } from './platform-requests'
import { receipts } from './receipts'
import { releaseCheck } from './release-check'
import { schedule } from './schedule'
import { trace } from './trace'
import { transfer } from './transfer'
import { updateMark } from './update-mark'

/** The methods of the update checker, one group a concern. A new group needs its line here. */
export const groups = [
  schedule,
  releaseCheck,
  manifestCheck,
  cachedState,
  checkState,
  updateMark,
  checkpoint,
  downloadFolder,
  pageEvents,
  trace,
  platformRequests,
  transfer,
  packages,
  download,
  installation,
  receipts,
] as const

export type UpdaterMethods = MethodsOf<typeof groups>

import type { MethodsOf } from '../shared/attach-methods'
import { arrivalNotices } from './arrival-notices'
import { confirmations } from './confirmations'
import { connection } from './connection'
import { fileDownload } from './file-download'
import { givenUp } from './given-up'
import { heartbeat } from './heartbeat'
import { messageRouter } from './message-router'
import { offlineReplay } from './offline-replay'
import { orderIntake } from './order-intake'
import { orderNotices } from './order-notices'
import { queueInsertion } from './queue-insertion'
import { serverAnswers } from './server-answers'
import { storeStatus } from './store-status'

/** The methods of the order link, one group a concern. A new group needs its line here. */
export const groups = [
  connection,
  messageRouter,
  orderIntake,
  queueInsertion,
  orderNotices,
  givenUp,
  storeStatus,
  fileDownload,
  heartbeat,
  arrivalNotices,
  offlineReplay,
  confirmations,
  serverAnswers,
] as const

export type SocketClientMethods = MethodsOf<typeof groups>

import type { MessageKey } from '../../i18n/catalogue-keys'
import { t } from '../../shared/messages'
import type { QueueReply } from '../../shared/records/queue-replies'
import { logQueueFault } from './queue-fault'

/** What the operator asked for never fails with an exception: the answer says what is wrong. */
export async function answerOperator(
  complaint: string,
  operate: () => Promise<QueueReply>,
): Promise<QueueReply> {
  try {
    return await operate()
  } catch (error) {
    logQueueFault(complaint, error)
    return { success: false, message: (error as Error).message }
  }
}

export const refuse = (key: MessageKey): QueueReply => ({ success: false, message: t(key) })

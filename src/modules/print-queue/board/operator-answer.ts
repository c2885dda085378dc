import type { MessageKey } from '../../../i18n/catalogue-keys'
import { t } from '../../../shared/messages'
import type { QueueReply } from '../../../shared/records/queue-replies'
import { logQueueFault } from '../queue-fault'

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

/**
 * A change counts as made when memory has it: the board shows that, and the store goes on writing by itself.
 * Gives nothing when the disk has refused so far.
 */
export async function madeInMemory<Result>(
  change: Promise<Result>,
  isMade: () => boolean,
): Promise<Result | undefined> {
  try {
    return await change
  } catch (error) {
    if (!isMade()) throw error
    return undefined
  }
}

export const refuse = (key: MessageKey): QueueReply => ({ success: false, message: t(key) })

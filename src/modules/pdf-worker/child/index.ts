import { parentPort } from 'node:worker_threads'
import type { Port } from './port'
import { answerRequests } from './requests'
import { shareOut } from './threads'

/** The plain channel between parent and child works where security software breaks finer ones. */
const processPort: Port = {
  onMessage: (handler) => void process.on('message', handler),
  // The parent may have gone; without a callback that would be an error of this process.
  post: (reply) => void process.send?.(reply, undefined, undefined, () => {}),
}

const threadPort = parentPort && {
  onMessage: (handler: (message: unknown) => void) => void parentPort?.on('message', handler),
  post: (reply: unknown) => parentPort?.postMessage(reply),
}

process.once('disconnect', () => process.exit())
if (threadPort) answerRequests(threadPort)
else shareOut(processPort, process.argv[1] ?? '')

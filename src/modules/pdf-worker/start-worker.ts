import { startNodeProcess } from '../base/node-process'
import { WORKER_PROGRAM } from './worker-program'

export const startWorker = () => startNodeProcess(WORKER_PROGRAM)

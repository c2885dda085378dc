import path from 'node:path'
import { APPLICATION_ROOT } from '../../shared/packaged-files'

/** Built from `child`; in an installed program it lies in the packed archive. */
export const WORKER_PROGRAM = path.join(APPLICATION_ROOT, 'out/main/pdf-worker.cjs')

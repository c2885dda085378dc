import { NOT_INSTALLED } from '../windows-common-utils/verdicts'
import type { ProbeResult } from './types'

export const NOT_FOUND: ProbeResult = {
  status: 'offline',
  details: { type: 'not_found', message: NOT_INSTALLED },
}

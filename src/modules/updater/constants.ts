import { getDeployment } from '../../shared/deployment'
import type { DownloadProgress, UpdateState } from '../../shared/records/update'

export const DEFAULT_CHECK_INTERVAL = 1_800_000

/** The poll interval after so many checks in a row without a release: 30 min, 2 h, 4 h, 12 h. */
export const BACKOFF_STEPS = [DEFAULT_CHECK_INTERVAL, 7_200_000, 14_400_000, 43_200_000]

/** A check ends when the release platform is silent for so long. */
export const CHECK_TIMEOUT = 10_000

export const PLATFORM_URL = getDeployment().releasePlatform

/** The release platform's key of this program. */
export const PROJECT_ID = 'self_print'

export const UPDATE_STATE = {
  IDLE: 'idle',
  READY: 'ready',
  DOWNLOADING: 'downloading',
  READY_TO_APPLY: 'ready-to-apply',
  APPLYING: 'applying',
  COMPLETED: 'completed',
  FAILED: 'failed',
} as const satisfies Record<string, UpdateState>

export const NO_PROGRESS: DownloadProgress = { percent: 0, transferred: 0, total: 0, speed: 0 }

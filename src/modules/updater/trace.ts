import { getLocalLogger, LOG_ACTIONS } from '../base/local-logger'
import type { UpdateChecker as Checker } from '.'
import type { UpdateScene } from './types'

/** The course of every update in the operation log. */
export const trace = {
  _updateLog(
    this: Checker,
    scene: UpdateScene,
    detail: Record<string, unknown> = {},
    level: 'info' | 'warn' | 'error' = 'info',
  ): void {
    try {
      const entry = { scene, currentVersion: this.currentVersion, ...detail }
      getLocalLogger()[level](LOG_ACTIONS.UPDATE_FLOW, entry)
    } catch {
      // an update does not depend on its trace
    }
  },
}

import { getOrCreateDefaultDownloadDir } from '../../modules/auto-print/download-dir'
import { getLocalLogger, LOG_ACTIONS } from '../../modules/base/local-logger'
import { getOrderAbandon } from '../../modules/order/order-abandon'
import type { FilesRequests } from '../../shared/bridge/requests'
import type { ShellContext } from '../context'
import { applyCleanupOptions } from './apply-cleanup-options'
import { orElse, orFailure } from './failures'
import { handleRequests } from './handle'
import { saveUninstallConfig } from './save-uninstall-config'

/** Answers the requests about local files, the operation log and the outbox of abandoned orders. */
export function register(ctx: ShellContext) {
  handleRequests<FilesRequests>({
    'get-default-download-path': () =>
      orFailure(() => ({ success: true, path: getOrCreateDefaultDownloadDir() })),

    'query-local-logs': (query) =>
      orElse({ total: 0, page: 1, pageSize: 20, items: [] }, () => getLocalLogger().query(query)),

    'write-local-log': ({ action, detail }) =>
      orFailure(() => {
        if (isLogAction(action)) getLocalLogger().info(LOG_ACTIONS[action], { detail })
        return { success: true }
      }),

    'get-abandon-status': () =>
      orElse({ pendingCount: 0, pendingList: [] }, () => {
        const outbox = getOrderAbandon()
        return { pendingCount: outbox.getPendingCount(), pendingList: outbox.getPendingList() }
      }),

    'retry-abandon-queue': () =>
      orFailure(async () => {
        const outbox = getOrderAbandon()
        await outbox.flushPending()
        return { success: true, pendingCount: outbox.getPendingCount() }
      }),

    'save-uninstall-config': (config) =>
      orFailure(() => {
        saveUninstallConfig(config)
        return { success: true }
      }),

    'reload-file-cleanup-config': (options) =>
      orFailure(() => {
        applyCleanupOptions(ctx, options)
        // Print files stay for a day, whatever was asked for.
        return { success: true, save_days: 1 }
      }),
  })
}

const isLogAction = (name: string): name is keyof typeof LOG_ACTIONS =>
  Object.hasOwn(LOG_ACTIONS, name)

/**
 * The modules that do the printing business. Each loads under a guard of its own: a damaged one costs
 * its features, not the program. The plain `require` is what makes the guard possible.
 */
function guarded<T>(name: string, load: () => T): T | null {
  try {
    const loaded = load()
    if (typeof loaded !== 'function') throw new Error('the module offers no such class')
    console.log(`[Main] ${name} loaded`)
    return loaded
  } catch (error) {
    console.error(`[Main] ${name} could not be loaded:`, error)
    return null
  }
}

type TaskStoreModule = typeof import('./modules/unified-queue-manager')
type CleanerModule = typeof import('./modules/auto-print/directory-listener')
type CheckerModule = typeof import('./modules/printer-health-checker')
type HandlerModule = typeof import('./modules/print-queue-handler')
type LinkModule = typeof import('./terminal-socket-client')
type UpdaterModule = typeof import('./modules/updater')

export const getUnifiedQueueManager = guarded(
  'UnifiedQueueManager',
  () => (require('./modules/unified-queue-manager') as TaskStoreModule).getUnifiedQueueManager,
)
export const DirectoryListener = guarded(
  'DirectoryListener',
  () => (require('./modules/auto-print/directory-listener') as CleanerModule).DirectoryListener,
)
export const AutoPrintQueueHandlerV2 = guarded(
  'AutoPrintQueueHandlerV2',
  () => (require('./modules/print-queue-handler') as HandlerModule).AutoPrintQueueHandlerV2,
)
export const TerminalSocketClient = guarded(
  'TerminalSocketClient',
  () => (require('./terminal-socket-client') as LinkModule).TerminalSocketClient,
)
export const PrinterHealthChecker = guarded(
  'PrinterHealthChecker',
  () => (require('./modules/printer-health-checker') as CheckerModule).PrinterHealthChecker,
)
export const UpdateChecker = guarded(
  'UpdateChecker',
  () => (require('./modules/updater') as UpdaterModule).UpdateChecker,
)

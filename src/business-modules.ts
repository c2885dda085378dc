import type { BusinessClasses } from './main/collaborators'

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

export const getUnifiedQueueManager = guarded(
  'UnifiedQueueManager',
  () => (require('./modules/unified-queue-manager') as TaskStoreModule).getUnifiedQueueManager,
)
export const DirectoryListener = guarded(
  'DirectoryListener',
  () => (require('./modules/auto-print/directory-listener') as CleanerModule).DirectoryListener,
)

// These four are not built yet: the program runs without them, as it does when one fails to load.
export const AutoPrintQueueHandlerV2: BusinessClasses['AutoPrintQueueHandlerV2'] | null = null
export const PrinterHealthChecker: BusinessClasses['PrinterHealthChecker'] | null = null
export const TerminalSocketClient: BusinessClasses['TerminalSocketClient'] | null = null
export const UpdateChecker: BusinessClasses['UpdateChecker'] | null = null

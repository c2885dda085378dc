import deployment from '../../deployment.json'
import type { BridgeRequests } from '../../src/shared/bridge/requests'
import type { AppConfig } from '../../src/shared/records/app-config'

export type Answers = {
  [Channel in keyof BridgeRequests]: (
    ...sent: Parameters<BridgeRequests[Channel]>
  ) => ReturnType<BridgeRequests[Channel]> | Promise<ReturnType<BridgeRequests[Channel]>>
}

/** A terminal that was set up long ago, in a shop with nothing to do. A request without an answer here does not compile. */
export function usualAnswers(): Answers {
  let config: AppConfig = {
    auto_start: true,
    is_dark: false,
    minimize_to_tray: true,
    check_update_on_startup: true,
    is_voice: true,
    auto_retry_failed: 2,
    auto_retry_failed_interval: 2,
    close_password: '',
    save_log_days: 30,
    language: 'zh-CN',
    printer_status_source: 'go',
  }
  let onboardingState: ReturnType<BridgeRequests['get-onboarding-state']> = null
  const yes = () => ({ success: true }) as const

  return {
    'minimize-window': () => {},
    'maximize-window': () => {},
    'close-window': () => {},
    'focus-window': () => {},
    'get-close-password-prompt': () => ({ visible: false }),

    'get-onboarding-completed': () => true,
    'set-onboarding-completed': () => true,
    'clear-onboarding-completed': () => true,
    'clear-print-queue-files': () => ['print-queue.json cleared', 'print-records.json cleared'],
    'clear-local-config': () => true,
    'get-cold-update-marker': () => false,
    'clear-cold-update-marker': () => true,
    'get-reinstall-marker': () => false,
    'clear-reinstall-marker': () => true,
    'set-reinstall-marker': () => true,
    'get-reinstall-bind': () => null,
    'set-reinstall-bind': () => true,
    'clear-reinstall-bind': () => true,
    'get-onboarding-state': () => onboardingState,
    'set-onboarding-state': (state) => {
      onboardingState = state
      return true
    },
    'get-device-info': () => ({
      success: true,
      deviceInfo: {
        platform: 'win32',
        arch: 'x64',
        version: '10.0.22631',
        device_unique_id: DEVICE,
        computer_name: 'SHOP-PC',
        os_type: 'Windows',
        os_name: 'Windows',
      },
    }),
    'get-local-config': () => ({ ...config, __config_corrupted: false }),
    'update-app-config': (changes) => {
      config = { ...config, ...changes }
      return { success: true, diskSaved: true }
    },
    'set-autostart': yes,
    'get-autostart-status': () => ({ success: true, enabled: true }),
    'open-external-url': () => {},
    'download-external-file': () => ({ success: true, filePath: 'C:\\Users\\shop\\file.pdf' }),
    'open-manual-window': yes,
    'get-app-version': () => '1.5.6',
    'set-store-id': yes,
    'set-terminal-id': yes,
    'get-connection-status': () => ({ connected: true, initialized: true }),

    'get-all-queue-and-records': () => ({
      success: true,
      data: {
        received: [],
        completed: [],
        partialCompleted: [],
        failed: [],
        total: { received: 0, completed: 0, partialCompleted: 0, failed: 0, total: 0 },
        isPaused: false,
      },
    }),
    'start-auto-print-queue': yes,
    'pause-auto-print-queue': yes,
    'resume-auto-print-queue': yes,
    'get-auto-print-queue-status': () => ({
      isPaused: false,
      total: 0,
      received: 0,
      processing: 0,
      completed: 0,
      failed: 0,
    }),
    'get-printer-offline-state': () => ({ success: true, data: {} }),
    'is-printer-offline': () => ({ success: true, isOffline: false }),
    'retry-all-failed-items': yes,
    'retry-partial-failed-items': yes,
    'move-auto-print-task-to-top': yes,
    'delete-queue-task': yes,
    'clear-queue-tasks': yes,
    'get-real-printer-list': () => [
      { name: 'Front Desk Mono', displayName: 'Front Desk Mono', isDefault: true },
      { name: 'Front Desk Color', displayName: 'Front Desk Color', isDefault: false },
    ],

    'get-default-download-path': () => ({ success: true, path: 'C:\\Users\\shop\\Downloads' }),
    'query-local-logs': () => ({ total: 0, page: 1, pageSize: 20, items: [] }),
    'write-local-log': yes,
    'get-abandon-status': () => ({ pendingCount: 0, pendingList: [] }),
    'retry-abandon-queue': () => ({ success: true, pendingCount: 0 }),
    'save-uninstall-config': yes,
    'reload-file-cleanup-config': () => ({ success: true, save_days: 1 }),

    // The made-up cloud is reached from the page alone. The main process waits no longer than the page does.
    'create-in-cloud': async ({ address, body, token }) => {
      const headers = {
        'Content-Type': 'application/json',
        ...(token && { Authorization: `Bearer ${token}` }),
      }
      const patience = new AbortController()
      setTimeout(() => patience.abort(new Error('no answer in time')), 30_000)
      try {
        const { signal } = patience
        const reply = await fetch(address, { method: 'POST', headers, body, signal })
        return { success: true, status: reply.status, text: await reply.text() }
      } catch (error) {
        return { success: false, error: String(error) }
      }
    },
    'get-deployment-texts': () => deployment.texts,

    'open-announcements-window': yes,
    'check-for-update': () => ({
      success: true,
      hasUpdate: false,
      alreadyDownloaded: false,
      manifest: null,
    }),
    'confirm-update-download': yes,
    'hide-update-prompt': yes,
    'cancel-update-download': yes,
    'retry-update-download': yes,
    'get-update-manifest': () => null,
    'update-get-state': () => ({
      state: 'idle',
      progress: { percent: 0, transferred: 0, total: 0, speed: 0 },
    }),
    'reset-update-state': () => ({ success: true, cleaned: [] }),
    'apply-cold-update': yes,
    'get-cold-update-info': () => null,
    'dismiss-cold-update': yes,
    'get-update-mark': () => null,
    'update-ui-ready': yes,
    'check-update-task-gate': () => ({
      success: true,
      blocked: false,
      processingCount: 0,
      queuingCount: 0,
      orderNos: [],
    }),
    'force-update-finalize-tasks': () => ({ success: true, finalizedCount: 0 }),
    'get-update-versions': () => ({ success: true, data: { items: [] } }),
    'get-latest-version': () => ({ success: true, data: null }),
  }
}

/** The id by which the cloud knows the terminal. */
export const DEVICE = 'd0'.repeat(32)

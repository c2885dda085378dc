import type { MainEvents, PageMessages } from '../shared/bridge/events'
import type { BridgeRequests } from '../shared/bridge/requests'

/** What the bridge needs of the platform's `ipcRenderer`. */
export interface MainProcessLink {
  invoke(channel: string, ...values: unknown[]): Promise<unknown>
  send(channel: string, ...values: unknown[]): void
  on(channel: string, listener: EventListener): unknown
  removeListener(channel: string, listener: EventListener): unknown
}

type EventListener = (event: unknown, payload: unknown) => void

type Sent<Channel extends keyof BridgeRequests> = Parameters<BridgeRequests[Channel]>
type Reply<Channel extends keyof BridgeRequests> = Promise<ReturnType<BridgeRequests[Channel]>>
type Callback<Channel extends keyof MainEvents> = (payload: MainEvents[Channel]) => void

/** The channels whose requests carry nothing. */
type BareChannel = {
  [Channel in keyof BridgeRequests]: Sent<Channel> extends [] ? Channel : never
}[keyof BridgeRequests]

/** The one object through which the page reaches the main process. It forwards and does nothing else. */
export function createAppBridge(link: MainProcessLink) {
  const send = <Channel extends keyof BridgeRequests>(channel: Channel, ...values: Sent<Channel>) =>
    link.invoke(channel, ...values) as Reply<Channel>

  /** A request without a value. Drops what it is called with: a click handler gets an event. */
  const ask =
    <Channel extends BareChannel>(channel: Channel) =>
    () =>
      link.invoke(channel) as Reply<Channel>

  /** A request that passes its one value on unchanged. */
  const pass =
    <Channel extends keyof BridgeRequests>(channel: Channel) =>
    (...[value]: Sent<Channel>) =>
      link.invoke(channel, value) as Reply<Channel>

  /** Listens until the returned function is called. */
  const follow =
    <Channel extends keyof MainEvents>(channel: Channel) =>
    (callback: Callback<Channel>) => {
      const listener: EventListener = (_event, payload) => callback(payload as MainEvents[Channel])
      link.on(channel, listener)
      return (): void => {
        link.removeListener(channel, listener)
      }
    }

  /** Listens until the page is gone. */
  const hear =
    <Channel extends keyof MainEvents>(channel: Channel) =>
    (callback: Callback<Channel>): void => {
      follow(channel)(callback)
    }

  /** The callback gets a description of the event first; the event itself would hand over the link. */
  const hearWithEvent =
    <Channel extends keyof MainEvents>(channel: Channel) =>
    (callback: (event: { type: Channel }, payload: MainEvents[Channel]) => void): void =>
      hear(channel)((payload) => callback({ type: channel }, payload))

  const message = <Channel extends keyof PageMessages>(
    channel: Channel,
    ...values: Parameters<PageMessages[Channel]>
  ) => link.send(channel, ...values)

  return {
    minimizeWindow: ask('minimize-window'),
    maximizeWindow: ask('maximize-window'),
    closeWindow: ask('close-window'),
    focusWindow: ask('focus-window'),

    getOnboardingCompleted: ask('get-onboarding-completed'),
    setOnboardingCompleted: ask('set-onboarding-completed'),
    clearOnboardingCompleted: ask('clear-onboarding-completed'),
    getOnboardingState: ask('get-onboarding-state'),
    setOnboardingState: pass('set-onboarding-state'),
    getColdUpdateMarker: ask('get-cold-update-marker'),
    clearColdUpdateMarker: ask('clear-cold-update-marker'),
    getReinstallMarker: ask('get-reinstall-marker'),
    clearReinstallMarker: ask('clear-reinstall-marker'),
    setReinstallMarker: ask('set-reinstall-marker'),
    getReinstallBind: ask('get-reinstall-bind'),
    setReinstallBind: pass('set-reinstall-bind'),
    clearReinstallBind: ask('clear-reinstall-bind'),
    clearPrintQueueFiles: ask('clear-print-queue-files'),
    clearLocalConfig: ask('clear-local-config'),
    getLocalConfig: ask('get-local-config'),
    updateAppConfig: pass('update-app-config'),
    setAutostart: pass('set-autostart'),
    getAutostartStatus: ask('get-autostart-status'),
    getDeviceInfo: ask('get-device-info'),
    getAppVersion: ask('get-app-version'),
    setStoreId: pass('set-store-id'),
    setTerminalId: pass('set-terminal-id'),
    getConnectionStatus: ask('get-connection-status'),
    openManualWindow: ask('open-manual-window'),
    openExternalUrl: pass('open-external-url'),
    downloadExternalFile: ({ url, filename, openAfterDone }: Sent<'download-external-file'>[0]) =>
      send('download-external-file', { url, filename, openAfterDone }),

    getAllQueueAndRecords: ask('get-all-queue-and-records'),
    startAutoPrintQueue: ask('start-auto-print-queue'),
    pauseAutoPrintQueue: ask('pause-auto-print-queue'),
    resumeAutoPrintQueue: ask('resume-auto-print-queue'),
    getAutoPrintQueueStatus: ask('get-auto-print-queue-status'),
    retryJob: pass('retry-all-failed-items'),
    topJob: (taskId: string) => send('move-auto-print-task-to-top', taskId),
    deleteQueueTask: ({ taskId, taskType }: Sent<'delete-queue-task'>[0]) =>
      send('delete-queue-task', { taskId, taskType }),
    clearQueueTasks: (tab?: string) => send('clear-queue-tasks', { tab }),
    getPrinterOfflineState: ask('get-printer-offline-state'),
    isPrinterOffline: pass('is-printer-offline'),
    getRealPrinterList: ask('get-real-printer-list'),

    getDefaultDownloadPath: ask('get-default-download-path'),
    queryLocalLogs: pass('query-local-logs'),
    writeLocalLog: (action: string, detail?: string) => send('write-local-log', { action, detail }),
    getAbandonStatus: ask('get-abandon-status'),
    retryAbandonQueue: ask('retry-abandon-queue'),
    saveUninstallConfig: pass('save-uninstall-config'),
    reloadFileCleanupConfig: pass('reload-file-cleanup-config'),

    createInCloud: pass('create-in-cloud'),
    getDeploymentTexts: ask('get-deployment-texts'),

    openAnnouncementsWindow: ask('open-announcements-window'),
    checkForUpdate: ask('check-for-update'),
    confirmUpdateDownload: ask('confirm-update-download'),
    hideUpdatePrompt: ask('hide-update-prompt'),
    cancelUpdateDownload: ask('cancel-update-download'),
    retryUpdateDownload: ask('retry-update-download'),
    getUpdateManifest: ask('get-update-manifest'),
    getUpdateState: ask('update-get-state'),
    resetUpdateState: ask('reset-update-state'),
    applyColdUpdate: (filePath: string, version: string) =>
      send('apply-cold-update', { filePath, version }),
    getColdUpdateInfo: ask('get-cold-update-info'),
    dismissColdUpdate: ask('dismiss-cold-update'),
    getUpdateMark: ask('get-update-mark'),
    markUpdateUIReady: ask('update-ui-ready'),
    checkUpdateTaskGate: ask('check-update-task-gate'),
    forceUpdateFinalizeTasks: ask('force-update-finalize-tasks'),
    getUpdateVersions: pass('get-update-versions'),
    getLatestVersion: pass('get-latest-version'),

    getClosePasswordPrompt: ask('get-close-password-prompt'),
    submitClosePassword: (password: string) => message('close-password-submit', password),
    cancelClosePassword: () => message('close-password-cancel'),

    onAppClosed: hearWithEvent('app-closed'),
    onThemeChanged: hearWithEvent('theme-changed'),
    onClosePasswordDialog: follow('close-password-dialog'),
    onAutoPrintQueueUpdated: follow('auto-print-queue-updated'),
    onNewOrderReceived: follow('new-order-received'),
    onConnectionStatusChanged: follow('connection-status-changed'),
    onOrderItemStatusChanged: hear('print-order-item-status-changed'),
    onOrderStatusChanged: hear('print-order-status-changed'),
    onPickupCodeStatusChanged: hear('print-pickup-code-status-changed'),
    onRecordsUpdated: follow('print-records-updated'),
    onCurrentProcessingTaskUpdated: hear('current-processing-task-updated'),
    onPrinterHealthStatusChanged: follow('printer-health-status-changed'),
    onPrinterOfflineStateChanged: hear('printer-offline-state-changed'),
    onPrinterErrorDetected: hear('printer-error-detected'),
    onUpdateAvailable: hear('update-available'),
    onUpdateDownloading: hear('update-downloading'),
    onUpdateDownloadProgress: hear('update-download-progress'),
    onUpdateDownloadComplete: hear('update-download-complete'),
    onUpdateFailed: hear('update-download-failed'),
    onUpdateColdReady: hear('update-cold-ready'),
    onUpdateMarkShown: hear('update-mark-shown'),
    onEvent: <Channel extends keyof MainEvents>(channel: Channel, callback: Callback<Channel>) =>
      hear(channel)(callback),
  }
}

export type AppBridge = ReturnType<typeof createAppBridge>

import type { MessageKey } from '../../src/i18n/catalogue-keys'

/** The actions of the local operation log; others are shown as they are. */
export const ACTION_LABEL_KEYS: Record<string, MessageKey> = {
  task_removed: 'logs.actions.taskRemoved',
  queue_cleared: 'logs.actions.queueCleared',
  records_cleared: 'logs.actions.recordsCleared',
  clear_records: 'logs.actions.recordsCleared',
  task_purged_missing_file: 'logs.actions.taskPurgedMissingFile',
  print_success: 'logs.actions.printSuccess',
  print_failed: 'logs.actions.printFailed',
  print_retry: 'logs.actions.printRetry',
  abandon_sent: 'logs.actions.abandonSent',
  abandon_failed: 'logs.actions.abandonSendFailed',
  abandon_retry: 'logs.actions.abandonRetry',
  ws_connected: 'logs.actions.wsConnected',
  ws_disconnected: 'logs.actions.wsDisconnected',
  ws_reconnected: 'logs.actions.wsReconnected',
  app_started: 'logs.actions.appStarted',
  app_shutdown: 'logs.actions.appShutdown',
  logout: 'logs.actions.logout',
  printer_enabled: 'logs.actions.printerEnabled',
  printer_disabled: 'logs.actions.printerDisabled',
  store_status_changed: 'logs.actions.storeStatusChanged',
  download_dir_changed: 'logs.actions.downloadDirChanged',
  save_days_changed: 'logs.actions.saveDaysChanged',
  log_save_days_changed: 'logs.actions.logSaveDaysChanged',
  gate_decision: 'logs.actions.gateDecision',
  gate_probe: 'logs.actions.gateProbe',
  worker_fork_failed: 'logs.actions.workerForkFailed',
  printer_probe_failed: 'logs.actions.printerProbeFailed',
  queue_io_error: 'logs.actions.queueIoError',
  queue_io_warn: 'logs.actions.queueIoWarn',
  task_exec_error: 'logs.actions.taskExecError',
  task_exec_warn: 'logs.actions.taskExecWarn',
  print_submit_error: 'logs.actions.printSubmitError',
  print_submit_warn: 'logs.actions.printSubmitWarn',
  file_process_error: 'logs.actions.fileProcessError',
  file_process_warn: 'logs.actions.fileProcessWarn',
  notify_error: 'logs.actions.notifyError',
  notify_warn: 'logs.actions.notifyWarn',
  retry_error: 'logs.actions.retryError',
  archive_error: 'logs.actions.archiveError',
  archive_warn: 'logs.actions.archiveWarn',
  dir_cleanup_error: 'logs.actions.dirCleanupError',
  dir_cleanup_warn: 'logs.actions.dirCleanupWarn',
  order_manage_error: 'logs.actions.orderManageError',
  abandon_queue_error: 'logs.actions.abandonQueueError',
}

/** The kinds of messages that the cloud pushes. */
export const MESSAGE_LABEL_KEYS: Record<string, MessageKey> = {
  new_order: 'logs.msgNewOrder',
  new_print_order: 'logs.msgNewPrintOrder',
  new_order_offline: 'logs.msgNewOrderOffline',
  offline_push_order: 'logs.msgNewOrderOffline',
  cancel_order: 'logs.msgCancelOrder',
  cancel_print_order: 'logs.msgCancelOrder',
  cancel_order_offline: 'logs.msgCancelOrderOffline',
  complete_order: 'logs.msgCompleteOrder',
  complete_print_order: 'logs.msgCompleteOrder',
  complete_order_offline: 'logs.msgCompleteOrderOffline',
  reprint_cancel: 'logs.msgReprintCancel',
  reprint_receive: 'logs.msgReprintReceive',
  reprint_order: 'logs.msgReprintOrder',
  reprint_cancel_offline: 'logs.msgReprintCancelOffline',
}

/** Those that can be asked for, in the filter's two groups. */
export const MESSAGE_GROUPS: { label: MessageKey; codes: string[] }[] = [
  {
    label: 'logs.msgGroups.basic',
    codes: [
      'new_order',
      'new_order_offline',
      'cancel_order',
      'cancel_order_offline',
      'complete_order',
      'complete_order_offline',
    ],
  },
  {
    label: 'logs.msgGroups.reprint',
    codes: ['reprint_cancel', 'reprint_receive', 'reprint_cancel_offline'],
  },
]

export const PUSH_TYPES: { value: number; label: MessageKey }[] = [
  { value: 1, label: 'logs.pushTypes.new' },
  { value: 2, label: 'logs.pushTypes.cancel' },
  { value: 3, label: 'logs.pushTypes.complete' },
  { value: 5, label: 'logs.pushTypes.reprint' },
]

export const LEVELS: { value: string; label: MessageKey }[] = [
  { value: '', label: 'logs.logLevels.all' },
  { value: 'info', label: 'logs.logLevels.info' },
  { value: 'warn', label: 'logs.logLevels.warning' },
  { value: 'error', label: 'logs.logLevels.error' },
]

/** The switches that the terminal exchanges with the cloud. */
export interface SwitchConfig {
  auto_start: boolean
  is_dark: boolean
  minimize_to_tray: boolean
  check_update_on_startup: boolean
  is_voice: boolean
}

export type PrinterStatusSource = 'go' | 'legacy'

/** The local settings. Members of later versions are carried along unread. */
export interface AppConfig extends SwitchConfig {
  /** hours between retries of failed tasks; 0 is off. Text that is no number is kept as NaN, in the file null. */
  auto_retry_failed: number | null
  auto_retry_failed_interval: number
  /** empty, or the tagged one-way hash of the password */
  close_password: string
  save_log_days: number
  language: string
  printer_status_source: PrinterStatusSource
  printer_status_source_origin?: 'preset' | 'user'
}

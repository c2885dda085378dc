import type { SwitchConfig } from './app-config'

/** The reply body of the business API; `message`, `error` and `msg` are three names of the failure text. */
export interface ApiEnvelope<Data = unknown> {
  success?: boolean
  code?: number
  message?: string
  error?: string
  msg?: string
  data?: Data
}

export type CloudId = number | string

export interface BusinessHoursSlot {
  start: string
  end: string
}

/** What the cloud keeps for one device. Switches arrive as booleans, numbers or their texts. */
export interface FileConfig extends Partial<Record<keyof SwitchConfig, boolean | number | string>> {
  terminal_id?: CloudId
  tenant_id?: CloudId
  store_id?: CloudId
  store_name?: string
  company_name?: string
  alias?: string
  close_password?: string
  /** 1 open all day, 2 open within `business_hours`, 3 paused */
  business_hours_mode?: number | string
  business_hours?: BusinessHoursSlot | Record<string, BusinessHoursSlot[]>
  auto_retry_failed?: number | string
  save_days?: number | string
  save_log_days?: number | string
  temp_download_dir?: string
  auto_print_dir?: string
}

/** The ids of the bound terminal, as text. */
export interface TerminalInfo {
  terminal_id: string
  tenant_id: string
  store_id: string
  device_unique_id?: string
}

interface CloudPrinter {
  id?: CloudId
  /** the installed printer's name, as the spooler knows it */
  name: string
  alias?: string
  is_active?: boolean | number
  deleted?: number
  error_status?: number
}

/** A document printer of the store. */
export interface MobilePrinter extends CloudPrinter {
  printer_id?: CloudId
  /** `hb` grey, `cs` colour */
  type?: string
  /** `dm` one side, `sm` both sides */
  print_mode?: string
  is_priority?: boolean | number
  is_dedicated?: boolean | number
  allow_bw_print?: boolean | number
  sort_page_color?: boolean | number
  /** the papers' codes, joined by commas */
  paper_code?: string
}

/** A photo printer of the store. */
export interface PhotoPrinter extends CloudPrinter {
  photo_size?: number | string
  photo_size_label?: string
  method?: string | string[]
}

import { type MerchantSide, merchantSide } from './merchants/merchant-side'
import { people } from './people'
import { activePrinters } from './printers'
import type { PushLogEntry } from './push-log'
import { pastReleases } from './releases'
import type { Captcha, SmsCode } from './sms-codes'

/** What the cloud knows. All of it is one readable JSON file, or only in memory. */
export interface Shop extends MerchantSide {
  merchants: { tenant_id: number; company_name: string }[]
  stores: Store[]
  /** who may log in at a terminal */
  accounts: Account[]
  /** the store that a device joins when the cloud meets it first; null leaves new devices unbound */
  new_devices_join_store: number | null
  terminals: Terminal[]
  /** devices taken from their store; they join none by themselves */
  unbound_devices: string[]
  printers: DocumentPrinter[]
  photo_printers: PhotoPrinter[]
  /** the sizes that a photo printer can have: a list, a list with labels, or labels by size */
  photo_sizes: number[] | { value: number; label: string }[] | Record<string, string>
  /** the manifest offered to every terminal that runs another version of its channel */
  release: Manifest | null
  /** what the release history tells, newest first */
  releases: Release[]
  /** what each installer package does when it is run; {version} stands for its version */
  installer: string
  orders: Order[]
  /** what the order server had for the terminals, newest first */
  pushes: PushLogEntry[]
  /** who has proved to hold a phone and may set a new password, or has set this one */
  phone_tokens: { token: string; phone: string; password?: string }[]
  /** tokens given out; one without an account belongs to a device only */
  sessions: { token: string; username: string | null }[]
  /** captchas that have not served for a code yet */
  captchas: Captcha[]
  /** codes sent by SMS, newest last */
  sms_codes: SmsCode[]
}

export interface Store {
  store_id: number
  tenant_id: number
  store_name: string
  /** 1 open all day, 2 open within the business hours, 3 paused */
  business_hours_mode: 1 | 2 | 3
  business_hours: { start: string; end: string } | Record<string, { start: string; end: string }[]>
}

export interface Account {
  id: number
  username: string
  password: string
  mobile: string
  store_id: number
  roles: string[]
  /** 1 while the account has the name that the cloud made up */
  is_init?: number
}

export interface Terminal {
  terminal_id: number
  store_id: number
  device_unique_id: string
  alias: string
  close_password: string
  auto_start: number
  is_dark: number
  minimize_to_tray: number
  check_update_on_startup: number
  is_voice: number
  auto_retry_failed: number
  save_days: number
  save_log_days: number
  /** both name the folder of the orders' files */
  auto_print_dir?: string
  temp_download_dir?: string
}

interface Printer {
  id: number
  store_id: number
  /** as Windows names it */
  name: string
  alias: string
  is_active: boolean
  /** 1 while the terminal reports that it cannot print */
  error_status: number
}

export interface DocumentPrinter extends Printer {
  type: 'hb' | 'cs'
  print_mode: 'dm' | 'sm'
  paper_code: string
  is_priority: boolean
  is_dedicated: boolean
  allow_bw_print: boolean
  sort_page_color: boolean
}

export interface PhotoPrinter extends Printer {
  photo_size: number
  method: string
}

export type Manifest = {
  version: string
  channel: string
  packages?: { cold?: { url: string; hash?: string; size: number; fromVersions: string[] } }
} & Record<string, unknown>

export interface Release {
  id: number
  version: string
  channel: string
  /** bytes of its installer package */
  size: number
  published_at: string
  /** Markdown */
  release_notes: string
}

/** A JSON message of the order link. */
export type Frame = { type: string } & Record<string, unknown>

export interface Order {
  order_id: number | string
  device_unique_id: string
  /** when it was sent first */
  sent_at: string
  /** "sent" until the terminal confirms the item, then what it reports */
  items: { order_item_id: number | string; status: string; error_message?: string | null }[]
  /** why it is sent no more: what the shop did, or the reason for which the terminal gave it up */
  closed?: string
  /** the frame that brings the order to the terminal */
  message: Frame
}

/** A small shop whose printers are those of the simulated PC, ready to take orders. */
export const freshShop = (): Shop => ({
  ...people(),
  ...merchantSide(),
  new_devices_join_store: 2001,
  terminals: [],
  unbound_devices: [],
  ...activePrinters(2001),
  photo_sizes: [5, 6],
  release: null,
  releases: pastReleases(),
  installer: '#!/bin/sh\n# Stands for the installer of version {version}.\nexit 0\n',
  orders: [],
  pushes: [],
  phone_tokens: [],
  sessions: [],
  captchas: [],
  sms_codes: [],
})

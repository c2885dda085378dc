import type { UpdateChecker as Checker } from '.'
import { askPlatform } from './platform-client'

/** A platform that never answers a receipt must not hold up the download that waits for it. */
const RECEIPT_PATIENCE = { ms: 10_000, text: 'no answer within 10 s' }

/** 0: the download has begun, 1: the update is done, 2: it failed. */
export type ReceiptStatus = 0 | 1 | 2

/** What the checker asks of the release platform, and tells it. */
export const platformRequests = {
  /** Gives the answer's JSON, whatever its status. */
  async _fetch(this: Checker, url: string, timeout = 0): Promise<unknown> {
    const patience = timeout > 0 ? { ms: timeout, text: '检查更新超时' } : undefined
    return JSON.parse((await askPlatform(url, { patience })).text)
  },

  async _post(this: Checker, url: string, body: string): Promise<string> {
    const { status, text } = await askPlatform(url, { body, patience: RECEIPT_PATIENCE })
    if (status >= 400) throw new Error(`HTTP ${status}: ${text.slice(0, 200)}`)
    return text
  },

  /** Completes when the receipt is answered or lost: the update goes on without it. */
  async _report(
    this: Checker,
    fromVer: string,
    toVer: string,
    updateType: string,
    status: ReceiptStatus,
    errorMsg = '',
    startedAt?: string | null,
  ): Promise<void> {
    const now = new Date().toISOString()
    const body = JSON.stringify({
      device_unique_id: this.deviceId,
      terminal_id: Number.parseInt(this.terminalId ?? '', 10) || null,
      from_version: fromVer,
      to_version: toVer,
      update_type: updateType,
      status,
      error_message: errorMsg,
      started_at: startedAt || this._updateStartedAt || now,
      completed_at: status === 0 ? undefined : now,
    })
    try {
      await this._post(`${this.platformUrl}/api/platform/update/report`, body)
      console.log(`[Updater] The platform knows of status ${status} of ${toVer}`)
    } catch (error) {
      console.error(`[Updater] Status ${status} of ${toVer} is lost:`, (error as Error).message)
    }
  },
}

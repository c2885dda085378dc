import { safeSendToRenderer } from '../base/safe-send'
import type { UpdateChecker as Checker } from '.'
import type { OfferNews } from './types'

/** Tells the page what is on offer. */
export const pageEvents = {
  /** Sends the event once the page listens; until then only the latest of each kind is kept. */
  _sendOrUpdateEvent(this: Checker, ...[event, payload]: OfferNews): void {
    if (!this.mainWindow || this.mainWindow.isDestroyed()) {
      console.warn(`[Updater] No window for the event ${event}`)
      return
    }
    this._pendingEvents.delete(event)
    this._pendingEvents.set(event, { ...payload, channel: this.channel })
    if (this._rendererReady) this._sendPendingEvents()
  },

  setRendererReady(this: Checker): void {
    this._rendererReady = true
    this._sendPendingEvents()
  },

  _sendPendingEvents(this: Checker): void {
    for (const [event, payload] of this._pendingEvents)
      safeSendToRenderer(this.mainWindow, event, payload)
    this._pendingEvents.clear()
  },
}

/*
 * A table from the type of a terminal's frame to the rules for its fields and the function that
 * answers it. The answers read the fields without checking them again, so the rules have to be
 * applied first. What they return is told apart by kind: frames to send, an empty list when there
 * is nothing to say, or `undefined` when the frame names something unknown. State is kept in the
 * mailbox and the shop, not here.
 */
import { anyText, count, id, isoTime, milliseconds, oneOf, orNull, type Rule, text } from '../forms'
import { healthReport, takeHealthReport } from '../health-report'
import { reportItem } from '../orders/kept-orders'
import type { Frame, Shop } from '../shop'
import type { Mailbox } from './mailbox'

export interface Received {
  frame: Frame
  device: string
  shop: Shop
  /**
   * Has to outlive a single link, or `met` could not tell a return from a first registration.
   */
  mailbox: Mailbox
}

export interface FrameKind {
  fields: Record<string, Rule>
  /** the frames that answer it; nothing when it names what the cloud does not know */
  answer(received: Received): Frame[] | undefined
  /** the answer to one that is not as it should be, where there is any */
  refusal?: string
}

/** One entry a frame type that a terminal sends. */
export const linkFrames: Record<string, FrameKind> = {
  register_electron_client: {
    fields: { device_unique_id: text },
    answer: ({ mailbox }) => {
      // Read before it is set, or the very first registration would count as a reconnect.
      const is_reconnect = mailbox.met
      mailbox.met = true
      return [{ type: 'registration_success', is_reconnect, timestamp: now() }]
    },
  },

  heartbeat_ping: {
    fields: { timestamp: isoTime, from: oneOf('client') },
    answer: () => [{ type: 'heartbeat_response', timestamp: now() }],
  },

  heartbeat_response: { fields: { timestamp: isoTime }, answer: () => [] },

  trigger_offline_push: {
    fields: { device_unique_id: text, terminal_id: count, timestamp: isoTime },
    answer: ({ mailbox, shop }) => mailbox.missed(shop),
  },

  request_offline_messages: {
    fields: { device_unique_id: text, last_message_id: orNull(text), timestamp: isoTime },
    // Wraps everything missed in one frame, where `trigger_offline_push` sends the frames one by
    // one. Only this way uses up the notices.
    answer: ({ mailbox, shop }) => [
      { type: 'offline_messages_response', messages: mailbox.answer(shop), timestamp: now() },
    ],
  },

  update_order_item_status: {
    fields: {
      order_item_id: id,
      order_id: id,
      status: oneOf('received', 'processing', 'completed', 'failed'),
      error_message: orNull(anyText),
      error_type: orNull(anyText),
      retry_count: count,
      timestamp: milliseconds,
    },
    refusal: 'update_order_item_status_response',
    answer: ({ shop, frame }) => {
      // This also records the reported status in the shop, so it is more than a lookup.
      const state = reportItem(shop, frame)
      if (!state) return
      const data = { order_id: frame.order_id, ...state }
      return [{ type: 'update_order_item_status_response', success: true, message: '', data }]
    },
  },

  printer_health_report: {
    fields: healthReport,
    answer: ({ shop, frame }) => {
      takeHealthReport(shop, frame)
      // Accepted without a reply; `undefined` here would mark the report as naming something
      // unknown.
      return []
    },
  },
}

const now = () => new Date().toISOString()

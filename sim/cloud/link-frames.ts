import { reportItem, undelivered } from './orders'
import type { Frame, Shop } from './shop'

/** What the order server knows of one terminal. */
export interface Mailbox {
  /** it has registered before */
  met: boolean
  /** notices that it missed */
  notices: Frame[]
}

export interface Received {
  frame: Frame
  device: string
  shop: Shop
  mailbox: Mailbox
}

/** One entry a frame type that a terminal sends: the frames that answer it. Others need no answer. */
export const linkFrames: Record<string, (received: Received) => Frame[]> = {
  register_electron_client: ({ mailbox }) => {
    const is_reconnect = mailbox.met
    mailbox.met = true
    return [{ type: 'registration_success', is_reconnect, timestamp: now() }]
  },

  heartbeat_ping: () => [{ type: 'heartbeat_response', timestamp: now() }],

  trigger_offline_push: missed,

  request_offline_messages: (received) => [
    { type: 'offline_messages_response', messages: missed(received), timestamp: now() },
  ],

  update_order_item_status: ({ shop, frame }) => [
    {
      type: 'update_order_item_status_response',
      success: true,
      message: '',
      data: { order_id: frame.order_id, ...reportItem(shop, frame) },
    },
  ],
}

/** Orders come again until the terminal has confirmed them; a notice comes once. */
function missed({ shop, device, mailbox }: Received): Frame[] {
  const orders = undelivered(shop, device).map(({ message }) => message)
  return [...orders, ...mailbox.notices.splice(0)]
}

const now = () => new Date().toISOString()

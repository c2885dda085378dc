import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Faults } from '../faults'
import { undelivered } from '../orders/kept-orders'
import { notePush } from '../push-log'
import type { Frame, Shop } from '../shop'
import type { FrameKind } from './link-frames'
import { Mailbox } from './mailbox'
import { readFrame } from './read-frame'
import { sendFrame } from './send-frame'
import { signOfLife } from './sign-of-life'

export interface FrameEntry {
  at: string
  from: 'terminal' | 'cloud'
  device: string
  frame: Frame
}

interface Surroundings {
  shop: () => Shop
  changed: () => void
  faults: Faults
  seen: (entry: FrameEntry) => void
  /** for what a terminal did wrong */
  note: (text: string) => void
  /** for what is told in the log only */
  log: (text: string) => void
}

/** The WebSocket side: terminals register here, receive orders and confirm them. */
export class OrderServer {
  readonly #sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false })
  readonly #links = new Map<string, WebSocket>()
  readonly #mailboxes = new Map<string, Mailbox>()

  constructor(private readonly around: Surroundings) {}

  get linked() {
    return [...this.#links.keys()]
  }

  accept(request: IncomingMessage, socket: Duplex, head: Buffer) {
    this.#sockets.handleUpgrade(request, socket, head, (link) => {
      let device = ''
      link.on('error', (error) => this.around.log(`link failed: ${error.message}`))
      link.on('message', (data) => {
        const read = readFrame(String(data), device !== '')
        if (!read.success) return this.#refuse(link, device, read.complaint, read.kind)
        if (read.frame.type === 'register_electron_client') {
          device = String(read.frame.device_unique_id)
          this.#links.set(device, link)
        }
        this.#receive(link, device, read.frame, read.kind)
      })
      link.on('close', (code) => {
        if (this.#links.get(device) === link) this.#links.delete(device)
        this.around.log(`link closed (${code}): ${device || 'not registered'}`)
      })
    })
  }

  /** Sends a frame. A terminal that is away gets orders and notices when it is back, and nothing else. */
  push(device: string, frame: Frame) {
    const link = this.#links.get(device)
    notePush(this.around.shop(), device, frame, Boolean(link))
    const isKept = this.#mailbox(device).keep(this.around.shop(), frame, Boolean(link))
    if (link) this.#send(link, device, frame)
    else if (!isKept) this.around.note(`${frame.type} is lost: ${device} is not linked`)
    this.around.changed()
  }

  /** Sends the orders again that the linked terminals have not confirmed. */
  repeatOrders() {
    for (const device of this.linked) {
      for (const { message } of undelivered(this.around.shop(), device)) this.push(device, message)
    }
  }

  /** Asks a terminal for a sign of life, and closes its link when none comes in time. */
  async checkHeartbeat(device: string, patience: number): Promise<boolean> {
    const link = this.#links.get(device)
    if (!link) return false
    this.push(device, { type: 'final_heartbeat_check', timestamp: new Date().toISOString() })
    const isAlive = await signOfLife(link, patience)
    if (!isAlive) link.close(4001, 'no heartbeat')
    return isAlive
  }

  /** Closes the link with a code, or breaks it off without a farewell, as a pulled cable does. */
  cut(device?: string, code?: number, reason?: string) {
    const links = device === undefined ? [...this.#sockets.clients] : [this.#links.get(device)]
    for (const link of links) {
      if (code === undefined) link?.terminate()
      else link?.close(code, reason)
    }
    // Counts as away at once: what is pushed now waits for its return.
    if (device === undefined) this.#links.clear()
    else this.#links.delete(device)
  }

  close() {
    this.cut()
    this.#sockets.close()
  }

  #receive(link: WebSocket, device: string, frame: Frame, kind: FrameKind) {
    const shop = this.around.shop()
    this.around.seen({ at: new Date().toISOString(), from: 'terminal', device, frame })
    const replies = kind.answer({ frame, device, shop, mailbox: this.#mailbox(device) })
    for (const reply of replies ?? []) this.#send(link, device, reply)
    const complaint = `${JSON.stringify(frame)} names what the cloud does not know`
    if (!replies) this.#refuse(link, device, complaint, kind)
    this.around.changed()
  }

  #refuse(link: WebSocket, device: string, complaint: string, kind?: FrameKind) {
    this.around.note(`refused frame: ${complaint}`)
    if (!kind?.refusal) return
    this.#send(link, device, { type: kind.refusal, success: false, message: complaint, data: null })
  }

  #send(link: WebSocket, device: string, frame: Frame) {
    const fault = this.around.faults.take(`/ws/${frame.type}`)
    if (sendFrame(link, frame, fault)) {
      this.around.seen({ at: new Date().toISOString(), from: 'cloud', device, frame })
    } else this.around.log(`${frame.type} did not go out whole`)
  }

  #mailbox(device: string): Mailbox {
    const mailbox = this.#mailboxes.get(device) ?? new Mailbox(device)
    this.#mailboxes.set(device, mailbox)
    return mailbox
  }
}

/*
 * Keeps a WebSocket for each registered terminal and carries JSON frames both ways. A connection
 * is nameless until its registration frame enters it in the map of links, where pushes for that
 * device find it. Incoming frames go to the handler for their type, and its replies return over
 * the same link. Links go when connections end, but mailboxes stay, so a terminal that returns
 * under the same id meets its old one.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { linkFrames, type Mailbox } from './link-frames'
import { keepOrder } from './orders'
import type { Frame, Shop } from './shop'

export interface FrameEntry {
  at: string
  from: 'terminal' | 'cloud'
  device: string
  frame: Frame
}

/**
 * The shop is asked for anew at each frame, so the object that is current at that moment is used.
 */
interface Surroundings {
  shop: () => Shop
  changed: () => void
  seen: (entry: FrameEntry) => void
  note: (text: string) => void
}

const orderFrames = ['new_print_order', 'reprint_order']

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
      link.on('error', (error) => this.around.note(`link failed: ${error.message}`))
      link.on('message', (data) => {
        const frame = parseFrame(String(data))
        if (!frame) return this.around.note(`no JSON frame: ${String(data).slice(0, 200)}`)
        if (frame.type === 'register_electron_client') {
          device = String(frame.device_unique_id)
          this.#links.set(device, link)
        }
        this.#receive(link, device, frame)
      })
      link.on('close', (code) => {
        // A terminal may register a new link before its old one has closed; that late close must
        // not remove the new link.
        if (this.#links.get(device) === link) this.#links.delete(device)
        this.around.note(`link closed (${code}): ${device || 'not registered'}`)
      })
    })
  }

  /** Sends a frame, or keeps it for a terminal that is away. */
  push(device: string, frame: Frame) {
    // An order is kept in the shop whether the terminal is linked or not, so only other frames
    // need the mailbox below.
    if (orderFrames.includes(frame.type)) keepOrder(this.around.shop(), device, frame)
    const link = this.#links.get(device)
    if (link) this.#send(link, device, frame)
    else if (!orderFrames.includes(frame.type)) this.#mailbox(device).notices.push(frame)
    this.around.changed()
  }

  /** Breaks the connection off without a farewell, as a pulled cable does. */
  cut(device?: string) {
    const links = device === undefined ? this.#sockets.clients : [this.#links.get(device)]
    for (const link of links) link?.terminate()
    // Counts as away at once: what is pushed now waits for its return.
    if (device === undefined) this.#links.clear()
    else this.#links.delete(device)
  }

  close() {
    this.cut()
    this.#sockets.close()
  }

  #receive(link: WebSocket, device: string, frame: Frame) {
    const shop = this.around.shop()
    this.around.seen({ at: new Date().toISOString(), from: 'terminal', device, frame })
    // A type such as "toString" would otherwise find a function that plain objects inherit, and
    // call it.
    const answer = Object.hasOwn(linkFrames, frame.type) ? linkFrames[frame.type] : undefined
    const replies = answer?.({ frame, device, shop, mailbox: this.#mailbox(device) }) ?? []
    for (const reply of replies) this.#send(link, device, reply)
    this.around.changed()
  }

  #send(link: WebSocket, device: string, frame: Frame) {
    link.send(JSON.stringify(frame))
    this.around.seen({ at: new Date().toISOString(), from: 'cloud', device, frame })
  }

  #mailbox(device: string): Mailbox {
    const mailbox = this.#mailboxes.get(device) ?? { met: false, notices: [] }
    this.#mailboxes.set(device, mailbox)
    return mailbox
  }
}

/**
 * Broken JSON, null, a bare number and an object whose type is no text all give undefined, so the
 * caller has one case to refuse.
 */
function parseFrame(text: string): Frame | undefined {
  try {
    const frame = JSON.parse(text)
    return typeof frame?.type === 'string' ? frame : undefined
  } catch {
    return undefined
  }
}

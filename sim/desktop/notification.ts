import type * as Electron from 'electron'
import { fault } from './faults'
import { note } from './log'
import { NativeImage } from './native-image'
import { type Offers, PlatformObject } from './stand-in'
import { asText, SystemPage } from './system-page'

/** The system's list is not endless either, and each of these is a page of the browser. */
const MOST_SHOWN = 5
const listed = new Set<Notification>()

/** A desktop notification. It stays until somebody clicks or closes it, or newer ones push it out of the list. */
export class Notification extends PlatformObject implements Offers<Electron.Notification> {
  static isSupported = () => !fault('notificationsUnsupported')

  #page: SystemPage | undefined

  constructor(private readonly options: Electron.NotificationConstructorOptions = {}) {
    super()
  }

  get title() {
    return this.options.title ?? ''
  }
  get body() {
    return this.options.body ?? ''
  }
  get silent() {
    return this.options.silent ?? false
  }

  show() {
    if (fault('notificationsUnsupported')) {
      this.emit('failed', {}, 'notifications are not supported')
      return
    }
    const { title, body, silent } = this
    const { icon } = this.options
    this.#leave()
    this.#page = new SystemPage({
      title: `notification: ${title}`,
      place: { left: 1220, top: 20 },
      body: `<div role="button" onclick="answer('0')"><h1>${asText(title)}</h1><p>${asText(body)}</p></div>`,
      onAnswer: () => {
        note('notification-click', { title })
        this.emit('click', {})
        this.close()
      },
      onClosed: () => this.#closed(),
    })
    listed.add(this)
    for (const oldest of [...listed].slice(0, -MOST_SHOWN)) oldest.#leave()
    const shown = { title, body, silent, icon: icon instanceof NativeImage ? icon.file : icon }
    void this.#page.ready
      .then(() => {
        note('notification', shown)
        this.emit('show', {})
      })
      .catch(() => {})
  }

  close() {
    if (!this.#page) return
    this.#leave()
    this.emit('close', {})
  }

  #closed() {
    this.#leave()
    this.emit('close', {})
  }

  #leave() {
    this.#page?.close()
    this.#page = undefined
    listed.delete(this)
  }
}

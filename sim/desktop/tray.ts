import fs from 'node:fs'
import type * as Electron from 'electron'
import { app } from './app'
import { note } from './log'
import type { Menu } from './menu'
import { NativeImage } from './native-image'
import { type Offers, PlatformObject } from './stand-in'
import { asText, button, SystemPage } from './system-page'

const ICON = -1

/** The icon beside the clock; its page shows the icon as a button and the menu below it. */
export class Tray extends PlatformObject implements Offers<Electron.Tray> {
  #page: SystemPage | undefined
  #tooltip = ''
  #menu: Menu | null = null
  #destroyed = false
  #drawing = false

  constructor(image: Electron.NativeImage | string) {
    super()
    app.mustBeReady('Cannot create Tray')
    if (typeof image === 'string' && !fs.existsSync(image)) {
      throw new Error(`Failed to load image from path '${image}'`)
    }
    note('tray-created', { icon: image instanceof NativeImage ? image.file : image })
    this.#draw()
  }

  setToolTip(text: string) {
    this.#tooltip = text
    this.#draw()
  }
  setContextMenu(menu: Electron.Menu | null) {
    this.#menu = menu as unknown as Menu | null
    this.#draw()
  }
  setImage() {}

  /** Once for all changes of one turn. */
  #draw() {
    if (this.#drawing) return
    this.#drawing = true
    setImmediate(() => {
      this.#drawing = false
      if (this.#destroyed) return
      const entries = (this.#menu?.items ?? []).map((item) => item.label)
      const buttons = entries.map((label, index) => `<li>${button(label, index)}</li>`)
      this.#page?.close()
      this.#page = new SystemPage({
        title: 'tray',
        place: { left: 1220, top: 180 },
        body: `${button(asText(this.#tooltip), ICON)}<ul>${buttons.join('')}</ul>`,
        onAnswer: (answer) => this.#clicked(answer),
      })
      const shown = { tooltip: this.#tooltip, entries }
      void this.#page.ready.then(() => note('tray', shown)).catch(() => {})
    })
  }

  #clicked(answer: number) {
    note('tray-click', { entry: this.#menu?.items[answer]?.label ?? 'icon' })
    if (answer === ICON) this.emit('click', {}, this.getBounds(), { x: 0, y: 0 })
    else this.#menu?.click(answer)
  }

  getBounds = () => ({ x: 1800, y: 1050, width: 24, height: 24 })
  isDestroyed = () => this.#destroyed

  destroy() {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#page?.close()
    note('tray-removed')
  }
}

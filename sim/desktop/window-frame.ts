import type * as Electron from 'electron'
import { app } from './app'
import { note } from './log'
import { Menu } from './menu'
import { openMenuBar } from './menu-bar'
import { PlatformObject } from './stand-in'

let lastId = 0

/** What a window has around its page: title, place, menu and a button on the taskbar. */
export abstract class WindowFrame extends PlatformObject {
  readonly id = ++lastId
  protected destroyed = false
  protected bounds: Electron.Rectangle
  #title: string
  #alwaysOnTop: boolean
  #menu = Menu.getApplicationMenu()
  protected skipsTaskbar: boolean

  constructor(protected readonly options: Electron.BrowserWindowConstructorOptions) {
    super()
    const { width = 800, height = 600, x = 0, y = 0 } = options
    this.bounds = { x, y, width, height }
    this.#title = options.title ?? app.name
    this.#alwaysOnTop = options.alwaysOnTop ?? false
    this.skipsTaskbar = options.skipTaskbar ?? false
  }

  /** The platform refuses every call on a window that is gone. */
  protected alive() {
    if (this.destroyed) throw new TypeError('Object has been destroyed')
  }
  protected note(event: string, details: object = {}) {
    note(event, { window: this.id, title: this.#title, ...details })
  }
  protected abstract placed(): void

  setTitle(title: string) {
    this.alive()
    this.#title = title
    this.note('window-title')
  }
  getTitle() {
    this.alive()
    return this.#title
  }

  setSkipTaskbar(skip: boolean) {
    this.alive()
    this.skipsTaskbar = skip
    this.note('window-taskbar', { skipTaskbar: skip })
  }
  setAlwaysOnTop(flag: boolean) {
    this.alive()
    this.#alwaysOnTop = flag
  }
  isAlwaysOnTop = () => this.#alwaysOnTop
  setIcon() {}
  flashFrame() {}

  setMenu(menu: Electron.Menu | Menu | null) {
    this.#menu = menu as Menu | null
  }
  removeMenu() {
    this.#menu = null
  }
  setMenuBarVisibility() {}
  /** Keys that the page has left alone. A menu hears them in a window without a frame too. */
  pressed(keys: string) {
    const window = this as unknown as Electron.BrowserWindow
    if (keys !== 'Alt') this.#menu?.press(keys, window)
    else if (this.#menu && this.options.frame !== false) openMenuBar(this.#menu, window)
  }

  getBounds() {
    this.alive()
    return { ...this.bounds }
  }
  getNormalBounds = () => this.getBounds()
  setMinimumSize() {}
  setBounds(bounds: Partial<Electron.Rectangle>) {
    this.alive()
    this.bounds = { ...this.bounds, ...bounds }
    this.placed()
    this.note('window-bounds', this.bounds)
  }
  getPosition = () => [this.bounds.x, this.bounds.y]
  setPosition = (x: number, y: number) => this.setBounds({ x, y })
  getSize = () => [this.bounds.width, this.bounds.height]
  setSize = (width: number, height: number) => this.setBounds({ width, height })
}

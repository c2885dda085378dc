import type * as Electron from 'electron'
import { app } from './app'
import { fault } from './faults'
import { note } from './log'
import { openWindows } from './open-windows'
import { showOnScreen } from './screen-window'
import { type Offers, PlatformObject, prevented } from './stand-in'
import { WebContents } from './web-contents'

let lastId = 0
let focused: BrowserWindow | null = null

/** A window of the program: its state is kept here, its page is shown by a real browser. */
export class BrowserWindow extends PlatformObject implements Offers<Electron.BrowserWindow> {
  static getAllWindows = () => [...openWindows]
  static getFocusedWindow = () => focused
  static fromId = (id: number) => [...openWindows].find((window) => window.id === id) ?? null
  static fromWebContents = (contents: WebContents) => contents.owner

  readonly id = ++lastId
  readonly #contents: WebContents
  readonly #parent: BrowserWindow | null
  readonly #options: Electron.BrowserWindowConstructorOptions
  #bounds: Electron.Rectangle
  #title: string
  #painted = false
  #visible: boolean
  #minimized = false
  #maximized = false
  #alwaysOnTop: boolean
  #destroyed = false

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    super()
    app.mustBeReady('Cannot create BrowserWindow')
    const failure = fault('windowCreation')
    if (failure) throw new Error(failure)
    const { width = 800, height = 600, x = 0, y = 0 } = options
    this.#options = options
    this.#bounds = { x, y, width, height }
    this.#title = options.title ?? app.name
    this.#visible = options.show !== false
    this.#alwaysOnTop = options.alwaysOnTop ?? false
    this.#parent = (options.parent as unknown as BrowserWindow) ?? null
    this.#contents = new WebContents(this, options)
    openWindows.add(this)
    this.#note('window-created', {
      width,
      height,
      modal: options.modal,
      partition: options.webPreferences?.partition,
    })
    app.emit('browser-window-created', {}, this)
  }

  get webContents() {
    this.#alive()
    return this.#contents as unknown as Electron.WebContents
  }

  #note(event: string, details: object = {}) {
    note(event, { window: this.id, title: this.#title, ...details })
  }

  /** The page has been drawn for the first time. A window that is seen already was ready before. */
  painted() {
    if (this.#painted) return
    this.#painted = true
    this.#note('window-painted', { url: this.#contents.getURL() })
    if (!this.#visible) this.emit('ready-to-show')
    this.#showState()
  }

  loadURL(url: string) {
    return this.#contents.loadURL(url)
  }
  loadFile(file: string, options?: Electron.LoadFileOptions) {
    return this.#contents.loadFile(file, options)
  }
  reload() {
    this.#contents.reload()
  }

  show() {
    this.#alive()
    this.#visible = true
    this.#minimized = false
    this.#change('show')
    this.focus()
  }
  showInactive() {
    this.#alive()
    this.#visible = true
    this.#change('show')
  }
  hide() {
    this.#alive()
    this.#visible = false
    this.#blur()
    this.#change('hide')
  }
  minimize() {
    this.#alive()
    this.#minimized = true
    this.#blur()
    this.#change('minimize')
  }
  restore() {
    this.#alive()
    this.#minimized = false
    this.#change('restore')
  }
  maximize() {
    this.#alive()
    this.#visible = true
    this.#maximized = true
    this.#change('maximize')
  }
  unmaximize() {
    this.#alive()
    this.#maximized = false
    this.#change('unmaximize')
  }
  #change(event: string) {
    this.#showState()
    this.emit(event)
    // Once it stands in the log, the program has done what it does about it.
    this.#note(`window-${event}`)
  }

  #showState() {
    if (this.#destroyed) return
    const minimized = this.#minimized || !this.#visible
    showOnScreen(this.#contents.page, { minimized, maximized: this.#maximized })
  }

  /** A hidden window cannot be focused. */
  focus() {
    this.#alive()
    if (!this.isVisible() || focused === this) return
    focused?.blur()
    focused = this
    this.emit('focus')
    this.#note('window-focus')
    app.emit('browser-window-focus', {}, this)
  }
  blur() {
    this.#alive()
    this.#blur()
  }
  #blur() {
    if (focused !== this) return
    focused = null
    this.emit('blur')
    app.emit('browser-window-blur', {}, this)
  }
  moveTop() {}

  isVisible() {
    this.#alive()
    return this.#visible && !this.#minimized
  }
  isMinimized() {
    this.#alive()
    return this.#minimized
  }
  isMaximized() {
    this.#alive()
    return this.#maximized
  }
  isFocused() {
    this.#alive()
    return focused === this
  }
  isDestroyed = () => this.#destroyed
  isModal = () => this.#options.modal ?? false
  isAlwaysOnTop = () => this.#alwaysOnTop
  getParentWindow = () => this.#parent as unknown as Electron.BrowserWindow

  setSkipTaskbar(skip: boolean) {
    this.#alive()
    this.#note('window-taskbar', { skipTaskbar: skip })
  }
  setAlwaysOnTop(flag: boolean) {
    this.#alive()
    this.#alwaysOnTop = flag
  }
  setTitle(title: string) {
    this.#alive()
    this.#title = title
    this.#note('window-title')
  }
  getTitle() {
    this.#alive()
    return this.#title
  }
  setMenu() {}
  removeMenu() {}
  setMenuBarVisibility() {}
  setIcon() {}
  flashFrame() {}

  getBounds() {
    this.#alive()
    return { ...this.#bounds }
  }
  setBounds(bounds: Partial<Electron.Rectangle>) {
    this.#alive()
    this.#bounds = { ...this.#bounds, ...bounds }
    this.#note('window-bounds', this.#bounds)
  }
  getPosition = () => [this.#bounds.x, this.#bounds.y]
  setPosition = (x: number, y: number) => this.setBounds({ x, y })
  getSize = () => [this.#bounds.width, this.#bounds.height]
  setSize = (width: number, height: number) => this.setBounds({ width, height })

  /** The close event can be prevented; the window goes once it has been heard by all. */
  close() {
    this.#alive()
    if (prevented(this, 'close')) {
      app.windowStaysOpen()
      return
    }
    setImmediate(() => this.destroy())
  }

  destroy() {
    if (this.#destroyed) return
    this.#destroyed = true
    if (focused === this) focused = null
    for (const window of [...openWindows]) if (window.#parent === this) window.destroy()
    openWindows.delete(this)
    this.#contents.closed()
    this.emit('closed')
    this.#note('window-closed')
    if (openWindows.size === 0) app.lastWindowClosed()
  }

  /** The window takes the page's title, unless somebody objects. */
  pageRenamed(title: string) {
    if (this.#destroyed || title === this.#title) return
    if (!prevented(this, 'page-title-updated', {}, title, true)) this.setTitle(title)
  }

  /** The page went first: a person has closed the real window. */
  pageClosed() {
    this.destroy()
  }

  #alive() {
    if (this.#destroyed) throw new TypeError('Object has been destroyed')
  }
}

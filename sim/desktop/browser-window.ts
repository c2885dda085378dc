import type * as Electron from 'electron'
import { app } from './app'
import { fault } from './faults'
import { openWindows } from './open-windows'
import { placeWindow } from './screen-window'
import { type Offers, prevented } from './stand-in'
import { WebContents } from './web-contents'
import { WindowFrame } from './window-frame'

let focused: BrowserWindow | null = null

/** A window of the program: its state is kept here, its page is shown by a real browser. */
export class BrowserWindow extends WindowFrame implements Offers<Electron.BrowserWindow> {
  static getAllWindows = () => [...openWindows]
  static getFocusedWindow = () => focused
  static fromId = (id: number) => [...openWindows].find((window) => window.id === id) ?? null
  static fromWebContents = (contents: WebContents) => contents.owner

  readonly #contents: WebContents
  readonly #parent: BrowserWindow | null
  #painted = false
  #visible: boolean
  #minimized = false
  #maximized = false
  #locks = 0
  #unlockParent: (() => void) | undefined

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    app.mustBeReady('Cannot create BrowserWindow')
    const failure = fault('windowCreation')
    if (failure) throw new Error(failure)
    super(options)
    this.#visible = options.show !== false
    this.#parent = (options.parent as unknown as BrowserWindow) ?? null
    this.#contents = new WebContents(this, options)
    openWindows.add(this)
    const { width, height } = this.bounds
    const { modal, backgroundColor } = options
    const { partition } = options.webPreferences ?? {}
    this.note('window-created', { width, height, modal, backgroundColor, partition })
    this.#lockParent()
    app.emit('browser-window-created', {}, this)
  }

  get page() {
    return this.#contents.page
  }
  get webContents() {
    this.alive()
    return this.#contents as unknown as Electron.WebContents
  }

  /** The page has been drawn for the first time, seen or not. */
  painted() {
    if (this.#painted) return
    this.#painted = true
    this.note('window-painted', { url: this.#contents.getURL() })
    this.emit('ready-to-show')
    this.placed()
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
    this.alive()
    this.#visible = true
    this.#minimized = false
    this.#change('show')
    this.focus()
  }
  showInactive() {
    this.alive()
    this.#visible = true
    this.#change('show')
  }
  hide() {
    this.alive()
    this.#visible = false
    this.#blur()
    this.#change('hide')
  }
  minimize() {
    this.alive()
    this.#minimized = true
    this.#blur()
    this.#change('minimize')
  }
  restore() {
    this.alive()
    this.#visible = true
    this.#minimized = false
    this.#change('restore')
  }
  maximize() {
    this.alive()
    this.#visible = true
    this.#maximized = true
    this.#change('maximize')
  }
  unmaximize() {
    this.alive()
    this.#maximized = false
    this.#change('unmaximize')
  }
  #change(event: string) {
    this.#lockParent()
    this.placed()
    this.emit(event)
    // Once it stands in the log, the program has done what it does about it.
    this.note(`window-${event}`)
  }

  protected placed() {
    if (this.destroyed) return
    const minimized = this.#minimized || !this.#visible
    const { width, height } = this.bounds
    placeWindow(this.page, { width, height, minimized, maximized: this.#maximized })
  }

  /** Nobody can click or type in the window until the returned function is called. */
  lock(): () => void {
    const count = (change: number) => {
      const before = this.isEnabled()
      this.#locks += change
      if (!this.destroyed && this.isEnabled() !== before) this.#contents.ignoreInput(before)
    }
    count(+1)
    return () => count(-1)
  }
  isEnabled = () => this.#locks === 0

  /** A modal window does so to its parent while it can be seen. */
  #lockParent() {
    const locks = this.isModal() && this.#visible && !this.destroyed
    if (locks) this.#unlockParent ??= this.#parent?.lock()
    else this.#unlockParent?.()
    if (!locks) this.#unlockParent = undefined
  }

  /** A hidden window cannot be focused. */
  focus() {
    this.alive()
    if (!this.isVisible() || focused === this) return
    focused?.blur()
    focused = this
    this.emit('focus')
    this.note('window-focus')
    app.emit('browser-window-focus', {}, this)
  }
  blur() {
    this.alive()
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
    this.alive()
    return this.#visible && !this.#minimized
  }
  isMinimized() {
    this.alive()
    return this.#minimized
  }
  /** Not while it is minimised, though it will come back large. */
  isMaximized() {
    this.alive()
    return this.#maximized && !this.#minimized
  }
  isFocused() {
    this.alive()
    return focused === this
  }
  isDestroyed = () => this.destroyed
  isModal = () => this.options.modal ?? false
  getParentWindow = () => this.#parent as unknown as Electron.BrowserWindow
  /** whether the operator finds it there */
  get isOnTaskbar() {
    return this.#visible && !this.skipsTaskbar
  }

  /** The close event can be prevented; the window goes once it has been heard by all. */
  close() {
    this.alive()
    if (prevented(this, 'close')) {
      app.windowStaysOpen()
      return
    }
    setImmediate(() => this.destroy())
  }

  destroy() {
    if (this.destroyed) return
    this.destroyed = true
    this.#lockParent()
    if (focused === this) focused = null
    for (const window of [...openWindows]) if (window.#parent === this) window.destroy()
    openWindows.delete(this)
    this.#contents.closed()
    this.emit('closed')
    this.note('window-closed')
    if (openWindows.size === 0) app.lastWindowClosed()
  }

  /** The window takes the page's title, unless somebody objects. */
  pageRenamed(title: string) {
    if (this.destroyed || title === this.getTitle()) return
    if (!prevented(this, 'page-title-updated', {}, title, true)) this.setTitle(title)
  }

  /** The page went first: a person has closed the real window. */
  pageClosed() {
    this.destroy()
  }
}

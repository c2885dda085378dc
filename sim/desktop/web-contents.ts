import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type * as Electron from 'electron'
import { app } from './app'
import type { BrowserEvent, Protocol } from './browser-pipe'
import type { BrowserWindow } from './browser-window'
import { takeDownload } from './download-by-page'
import { followExternalLink } from './external-links'
import { fault } from './faults'
import { note } from './log'
import type { Page } from './page'
import { PageLoading } from './page-loading'
import { PageMessages } from './page-messages'
import { PageRequests } from './page-requests'
import type { OrderOfPage } from './page-worlds'
import { installedPrinters, pdfSettings } from './printing'
import { sessionOf } from './session'
import { type Offers, PlatformObject } from './stand-in'
import { openWindowPage } from './window-page'

type WindowOpenHandler = (details: Electron.HandlerDetails) => Electron.WindowOpenHandlerResponse

const crashReasons: Record<string, Electron.RenderProcessGoneDetails['reason']> = {
  killed: 'killed',
  oom: 'oom',
  abnormal: 'abnormal-exit',
  normal: 'clean-exit',
}

let lastId = 0

/** The page of a window, shown by a real browser. */
export class WebContents extends PlatformObject implements Offers<Electron.WebContents> {
  readonly id = ++lastId
  readonly page: Promise<Page>
  readonly #session
  readonly #loading
  readonly #messages
  readonly #requests
  #title = ''
  #destroyed = false
  #crashed = false
  #devTools = false
  readonly #mayHaveDevTools: boolean
  #openWindow: WindowOpenHandler | undefined

  constructor(
    readonly owner: BrowserWindow,
    options: Electron.BrowserWindowConstructorOptions,
  ) {
    super()
    const preferences = options.webPreferences ?? {}
    if (preferences.nodeIntegration || preferences.contextIsolation === false) {
      throw new Error('the simulated desktop has no pages with access to Node yet')
    }
    this.#session = sessionOf(preferences.partition)
    this.#mayHaveDevTools = preferences.devTools !== false
    this.page = openWindowPage(options, this.#session, {
      event: (event) => this.#handle(event),
      crashed: (details) => this.#gone(details),
      closed: () => this.closed(),
      opened: (targetId) =>
        void this.page.then(({ send }) => send('Target.closeTarget', { targetId })).catch(() => {}),
    })
    this.page.catch((error) => console.error('[Desktop] a window has no page:', error))
    this.#loading = new PageLoading(this, this.page, () => owner.painted())
    this.#messages = new PageMessages(this.page, () => this.#asSender())
    this.#requests = new PageRequests(
      this,
      this.page,
      this.#session,
      () => this.#loading.isNavigating,
    )
    this.#session.pages.set(this.page, () => this.#follow())
    this.#follow()
    app.emit('web-contents-created', {}, this)
  }

  /** Takes over what the session's hooks and handlers say now. */
  #follow() {
    void this.#requests.update()
    void this.#session
      .browserContextId()
      .then((context) => this.#session.permissions.tellBrowser(this, context))
      .catch(() => {}) // the browser has ended
  }

  #handle(event: BrowserEvent) {
    if (this.#destroyed) return
    this.#loading.handle(event)
    this.#messages.handle(event)
    this.#requests.handle(event)
    const { method, params } = event
    if (method === 'Runtime.bindingCalled' && params.name === 'toWindow') {
      const { close, title, open, keys, sound } = JSON.parse(params.payload) as OrderOfPage
      if (close) this.owner.close()
      if (title) this.#rename(title)
      if (open) this.#askedForWindow(open)
      if (keys) this.owner.pressed(keys)
      if (sound) note('sound', { ...sound })
    }
    if (method === 'Page.frameRequestedNavigation') this.#leads(params).catch(() => {}) // closed
    if (method === 'Page.downloadWillBegin') void takeDownload(params, this.#session, this)
    if (method === 'Page.javascriptDialogOpening') this.#maybeClosed(params.type).catch(() => {})
    if (method === 'Runtime.exceptionThrown') {
      const { text, exception } = params.exceptionDetails
      note('page-error', { url: this.getURL(), text: exception?.description ?? text })
    }
    if (method === 'Runtime.consoleAPICalled') {
      const message = params.args.map((arg) => arg.value ?? arg.description).join(' ')
      const level = params.type === 'log' ? 'info' : params.type
      if (level === 'error') note('page-error', { url: this.getURL(), text: message })
      this.emit('console-message', { level, message }, 0, message, 0, '')
    }
  }

  /** Somebody has closed the real window: the page holds it until the program has been asked. */
  async #maybeClosed(dialog: string) {
    const { send } = await this.page
    const leaves = dialog !== 'beforeunload' || this.#loading.isNavigating
    await send('Page.handleJavaScriptDialog', { accept: leaves })
    if (!leaves && !this.#destroyed) this.owner.close()
  }

  async #leads({ url, frameId }: Protocol.Page.frameRequestedNavigationPayload) {
    const isMainFrame = frameId === (await this.page).targetId
    await followExternalLink(this, this.#session.permissions, { url, isMainFrame })
  }

  #asSender() {
    const senderFrame = { url: this.#loading.shown, parent: null }
    return { type: 'frame', sender: this, senderFrame } as unknown as Electron.IpcMainInvokeEvent
  }

  /** Pages never open windows here; the program can load the address itself. */
  #askedForWindow({ url, frameName }: { url: string; frameName: string }) {
    const details = { url, frameName, features: '', disposition: 'new-window' }
    const answer = this.#openWindow?.(details as Electron.HandlerDetails)
    note('page-asked-for-window', { url, answer: answer?.action ?? 'no handler' })
    if (answer?.action !== 'deny') {
      console.error('[Desktop] the simulated desktop opens no windows for pages yet:', url)
    }
  }

  #rename(title: string) {
    if (!title || title === this.#title) return
    this.#title = title
    this.emit('page-title-updated', {}, title, true)
    this.owner.pageRenamed(title)
  }

  #gone({ status, errorCode: exitCode }: Protocol.Target.targetCrashedPayload) {
    if (this.#crashed || this.#destroyed) return
    this.#crashed = true
    const details = { reason: crashReasons[status] ?? 'crashed', exitCode }
    note('page-gone', { window: this.owner.id, ...details })
    this.emit('render-process-gone', {}, details)
    app.emit('render-process-gone', {}, this, details)
  }

  /** The browser has closed the page, or the program its window. */
  closed() {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#session.pages.delete(this.page)
    void this.page.then((page) => page.close()).catch(() => {})
    this.#loading.abandon()
    this.emit('destroyed')
    this.owner.pageClosed()
  }

  /** The platform refuses every call on a page that is gone. */
  #alive() {
    if (this.#destroyed) throw new TypeError('Object has been destroyed')
    return this
  }

  get session() {
    return this.#alive().#session as unknown as Electron.Session
  }

  loadURL(url: string) {
    this.#alive().#crashed = false
    return this.#loading.load(url)
  }

  loadFile(file: string, { hash, search }: Electron.LoadFileOptions = {}) {
    const url = pathToFileURL(path.resolve(app.getAppPath(), file))
    if (search) url.search = search
    if (hash) url.hash = hash
    return this.loadURL(url.href)
  }

  reload() {
    void this.loadURL(this.getURL())
  }

  close() {
    this.owner.close()
  }

  getURL = () => this.#alive().#loading.url
  getTitle = () => this.#alive().#title
  isLoading = () => this.#alive().#loading.isLoading
  isLoadingMainFrame = () => this.isLoading()
  isDestroyed = () => this.#destroyed
  isCrashed = () => this.#alive().#crashed
  isFocused = () => this.owner.isFocused()
  focus = () => this.owner.focus()

  openDevTools() {
    this.#alive().#devTools = this.#mayHaveDevTools
    if (this.#devTools) note('developer-tools', { window: this.owner.id })
  }
  closeDevTools() {
    this.#alive().#devTools = false
  }
  toggleDevTools() {
    if (this.#devTools) this.closeDevTools()
    else this.openDevTools()
  }
  isDevToolsOpened = () => this.#alive().#devTools

  /** Clicks and keys reach the page no more, or again. */
  ignoreInput(ignore: boolean) {
    void this.page
      .then(({ send }) => send('Input.setIgnoreInputEvents', { ignore }))
      .catch(() => {})
  }

  send(channel: string, ...args: unknown[]) {
    this.#alive().#messages.send(channel, args)
  }

  /** Waits for a load under way, since the script is meant for the new page. */
  async executeJavaScript(expression: string, userGesture = false): Promise<unknown> {
    if (!this.getURL() || this.isLoading()) {
      await new Promise<void>((resolve) => this.once('did-stop-loading', resolve))
    }
    const { send } = await this.page
    const { result, exceptionDetails } = await send('Runtime.evaluate', {
      expression,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    })
    if (!exceptionDetails) return result.value
    const reason = exceptionDetails.exception?.description ?? exceptionDetails.text
    throw new Error(`Script failed to execute: ${reason}`)
  }

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#openWindow = handler
  }

  setBackgroundThrottling() {}

  downloadURL(url: string) {
    this.#session.downloadURL(url)
  }

  async printToPDF(options: Electron.PrintToPDFOptions) {
    const { send } = await this.page
    const { data } = await send('Page.printToPDF', pdfSettings(options))
    return Buffer.from(data, 'base64')
  }

  async getPrintersAsync() {
    this.#alive()
    const failure = fault('printerList')
    if (failure) throw new Error(failure)
    return installedPrinters()
  }

  forcefullyCrashRenderer() {
    void this.page.then(({ send }) => send('Page.crash')).catch(() => {})
  }
}

import { EventEmitter } from 'node:events'
import type { Writable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { Happenings } from './cloud/happenings'
import type { Order } from './desktop/control'
import type { DesktopFaults } from './desktop/faults'
import { type LaunchOptions, launchTerminal } from './desktop/launch'
import { type DesktopEvent, followDesktopLog } from './desktop/log-follower'
import { PATIENCE_MS } from './patience'
import { createPc, type ShopPc } from './pc'
import { changeWindowsState } from './windows/state'

export interface StartOptions extends Omit<LaunchOptions, 'output'> {
  /** a PC of an earlier start; a fresh one without it */
  pc?: ShopPc
  faults?: DesktopFaults
}

/** What goes wrong on the desktop from now on. */
export function switchFaults(pc: ShopPc, faults: DesktopFaults) {
  changeWindowsState(pc.windows, 'desktop-faults', () => faults)
}

/** The built program, running on a simulated PC: to be followed, clicked and ended. */
export class Terminal {
  readonly pc: ShopPc
  /** all that the program and what it relaunched have printed */
  output = ''
  /** the exit code of the program that was started */
  readonly exit: Promise<number | null>
  /** the program, its windows and whatever it relaunched have ended */
  readonly ended: Promise<void>
  readonly #orders: Writable
  readonly #events = new Happenings<DesktopEvent>()
  readonly #heard = new EventEmitter().setMaxListeners(0)
  #browser: Promise<Browser> | undefined

  constructor({ pc = createPc(), faults, ...options }: StartOptions = {}) {
    this.pc = pc
    if (faults) switchFaults(pc, faults)
    const log = followDesktopLog(pc, (event) => {
      // A relaunched program has a browser of its own.
      if (event.event === 'browser') {
        this.#browser = connect(String(event.address))
        // A program that is killed meanwhile fails only whoever asks for its pages.
        this.#browser.catch(() => {})
      }
      this.#events.add(event)
      this.#heard.emit('event')
    })
    const { process, orders } = launchTerminal(pc, { ...options, output: 'pipe' })
    this.#orders = orders
    for (const stream of [process.stdout, process.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.output += text
        this.#heard.emit('output')
      })
    }
    this.exit = new Promise((resolve) => process.once('exit', resolve))
    this.ended = new Promise((resolve) => {
      process.once('close', () => {
        log.read()
        log.close()
        resolve()
      })
    })
  }

  get events(): readonly DesktopEvent[] {
    return this.#events.all
  }

  /** The next event of the desktop's log with this name and these details that no earlier call gave. */
  event(name: string, details: Record<string, unknown> = {}): Promise<DesktopEvent> {
    const what = `${name} ${JSON.stringify(details)}`
    return this.#whileRunning(
      what,
      this.#events.next(what, (event) => {
        const same = Object.entries(details).every(([key, value]) => event[key] === value)
        return event.event === name && same
      }),
    )
  }

  /** The program has printed this text, now or earlier. */
  printed(text: string): Promise<void> {
    return this.#whileRunning(`the output ${text}`, this.#hasPrinted(text))
  }

  async #hasPrinted(text: string) {
    while (!this.output.includes(text)) await this.#next('output')
  }

  /** A window, message box, notification or the tray, by its title or a part of its address. */
  page(name: string): Promise<Page> {
    return this.#whileRunning(`the page ${name}`, this.#findPage(name))
  }

  async #findPage(name: string): Promise<Page> {
    for (;;) {
      const changed = this.#next('event')
      const context = (await this.#browser?.catch(() => undefined))?.contexts()[0]
      const opened = new Promise<void>((resolve) => context?.once('page', () => resolve()))
      const loaded = new Promise<void>((resolve) => {
        for (const page of context?.pages() ?? []) page.once('load', () => resolve())
      })
      const found = context?.pages().map((page) => pageWhenNamed(page, name)) ?? []
      const page = await Promise.race([...found, changed, opened, loaded])
      if (page) return page
    }
  }

  #next(what: 'event' | 'output') {
    return new Promise<void>((resolve) => this.#heard.once(what, () => resolve()))
  }

  /** Clicks a button of a page. */
  async click(name: string, button: string) {
    const page = await this.page(name)
    await orGone(page.getByRole('button', { name: button, exact: true }).click())
  }

  /** Clicks a button of a message box. */
  answer(title: string, button: string) {
    return this.click(`message box: ${title}`, button)
  }

  /** Clicks the tray's icon, or an entry of its menu. */
  async clickTray(entry?: string) {
    const tray = await this.page('tray')
    const buttons = tray.getByRole('button')
    await orGone((entry ? buttons.getByText(entry, { exact: true }) : buttons.first()).click())
  }

  async clickNotification(title: string) {
    const notification = await this.page(`notification: ${title}`)
    await orGone(notification.getByRole('button').click())
  }

  /** Ends the process behind a page the hard way. */
  async crash(page: Page) {
    const session = await page.context().newCDPSession(page)
    void session.send('Page.crash').catch(() => {})
  }

  /** Winds the program's clock on; it must have been started with one. */
  advance(milliseconds: number) {
    return this.order({ do: 'advance', milliseconds })
  }

  power(event: 'suspend' | 'resume' | 'shutdown') {
    return this.order({ do: event })
  }

  /** Does to the program what only its platform can do. */
  order(order: Order) {
    this.#orders.write(`${JSON.stringify(order)}\n`)
    return this.event('order-done', { ...order })
  }

  /** Ends whatever still runs, without asking the program. */
  async stop() {
    this.#orders.end()
    await this.ended
  }

  async #whileRunning<T>(what: string, coming: Promise<T>): Promise<T> {
    let isOver = false
    const fail = (problem: string) => {
      // The end of the program comes to all waits of a long test, and its whole output is much to gather.
      if (isOver) return new Promise<never>(() => {})
      const events = this.events.slice(-10).map((event) => JSON.stringify(event))
      throw new Error([`${problem} ${what}`, ...events, this.output].join('\n'))
    }
    const ended = this.ended.then(() => fail('the program ended before'))
    const late = pause(PATIENCE_MS, undefined, { ref: false }).then(() =>
      fail('waited in vain for'),
    )
    try {
      return await Promise.race([coming, ended, late])
    } finally {
      isOver = true
    }
  }
}

/** For what may end its own window: that is gone, then, before the browser has confirmed the deed. */
export async function orGone(deed: Promise<unknown>) {
  await deed.catch((error: Error) => {
    if (!error.message.includes('has been closed')) throw error
  })
}

/** Settles only if the page has the name: one that hangs must not hide the others. */
function pageWhenNamed(page: Page, name: string): Promise<Page> {
  return new Promise((resolve) => {
    if (page.url().includes(name)) resolve(page)
    page.title().then(
      (title) => title === name && resolve(page),
      () => {}, // it navigates or has closed
    )
  })
}

/** Loaded when the first browser is there: who clicks nothing needs none. */
async function connect(address: string): Promise<Browser> {
  const { chromium } = await import('playwright-core')
  const browser = await chromium.connectOverCDP(address, { timeout: PATIENCE_MS })
  browser.contexts()[0]?.setDefaultTimeout(PATIENCE_MS)
  return browser
}

import { EventEmitter } from 'node:events'
import type { Writable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { afterAll } from 'vitest'
import { Happenings } from '../sim/cloud/happenings'
import type { Order } from '../sim/desktop/control'
import type { DesktopFaults } from '../sim/desktop/faults'
import { type LaunchOptions, launchTerminal } from '../sim/desktop/launch'
import { type DesktopEvent, followDesktopLog } from '../sim/desktop/log-follower'
import { createPc, removePc, type ShopPc } from '../sim/pc'
import { changeWindowsState } from '../sim/windows/state'

export interface StartOptions extends Omit<LaunchOptions, 'output'> {
  /** a PC of an earlier start; a fresh one without it */
  pc?: ShopPc
  faults?: DesktopFaults
}

/** Shorter than a test may take, so that a failure names what was missing. */
const PATIENCE_MS = 15_000

const running = new Set<Terminal>()
const created = new Set<ShopPc>()

/** Starts the built program on a simulated PC. All of it is gone when the test file ends. */
export function startTerminal({ pc = createPc(), faults, ...options }: StartOptions = {}) {
  created.add(pc)
  if (faults) switchFaults(pc, faults)
  return new Terminal(pc, options)
}

/** What goes wrong on the desktop from now on. */
export function switchFaults(pc: ShopPc, faults: DesktopFaults) {
  changeWindowsState(pc.windows, 'desktop-faults', () => faults)
}

afterAll(async () => {
  await Promise.all([...running].map((terminal) => terminal.stop()))
  for (const pc of created) removePc(pc)
})

export class Terminal {
  /** all that the program and what it relaunched have printed */
  output = ''
  /** the exit code of the program that was started */
  readonly exit: Promise<number | null>
  /** the program, its windows and whatever it relaunched have ended */
  readonly ended: Promise<void>
  readonly #orders: Writable
  readonly #events = new Happenings<DesktopEvent>()
  readonly #heard = new EventEmitter()
  readonly #log
  #browser: Promise<Browser> | undefined

  constructor(
    readonly pc: ShopPc,
    options: LaunchOptions,
  ) {
    running.add(this)
    this.#log = followDesktopLog(pc, (event) => {
      // A relaunched program has a browser of its own.
      if (event.event === 'browser') this.#browser = connect(String(event.address))
      this.#events.add(event)
      this.#heard.emit('event')
    })
    const { process, orders } = launchTerminal(pc, { ...options, output: 'pipe' })
    this.#orders = orders
    for (const stream of [process.stdout, process.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.output += text
      })
    }
    this.exit = new Promise((resolve) => process.once('exit', resolve))
    this.ended = new Promise((resolve) => {
      process.once('close', () => {
        this.#log.read()
        this.#log.close()
        running.delete(this)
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

  /** A window, message box, notification or the tray, by its title or a part of its address. */
  page(name: string): Promise<Page> {
    return this.#whileRunning(`the page ${name}`, this.#findPage(name))
  }

  async #findPage(name: string): Promise<Page> {
    for (;;) {
      const changed = new Promise((resolve) => this.#heard.once('event', resolve))
      const context = (await this.#browser?.catch(() => undefined))?.contexts()[0]
      const opened = new Promise((resolve) => context?.once('page', resolve))
      const loaded = context?.pages().map((page) => page.waitForEvent('load').catch(() => {})) ?? []
      for (const page of context?.pages() ?? []) {
        if (page.url().includes(name) || (await page.title().catch(() => '')) === name) return page
      }
      await Promise.race([changed, opened, ...loaded])
    }
  }

  /** Clicks a button of a message box. */
  async answer(title: string, button: string) {
    const box = await this.page(`message box: ${title}`)
    await box.getByRole('button', { name: button, exact: true }).click()
  }

  /** Clicks the tray's icon, or an entry of its menu. */
  async clickTray(entry?: string) {
    const tray = await this.page('tray')
    const buttons = tray.getByRole('button')
    await (entry ? buttons.getByText(entry, { exact: true }) : buttons.first()).click()
  }

  async clickNotification(title: string) {
    const notification = await this.page(`notification: ${title}`)
    await notification.getByRole('button').click()
  }

  /** Ends the process behind a page the hard way. */
  async crash(page: Page) {
    const session = await page.context().newCDPSession(page)
    void session.send('Page.crash').catch(() => {})
  }

  /** Winds the program's clock on; it must have been started with one. */
  advance(milliseconds: number) {
    return this.#order({ do: 'advance', milliseconds })
  }

  power(event: 'suspend' | 'resume' | 'shutdown') {
    return this.#order({ do: 'power', event })
  }

  #order(order: Order) {
    this.#orders.write(`${JSON.stringify(order)}\n`)
    return this.event('order-done', order)
  }

  /** Ends whatever still runs, without asking the program. */
  async stop() {
    this.#orders.end()
    await this.ended
  }

  #whileRunning<T>(what: string, coming: Promise<T>): Promise<T> {
    const fail = (problem: string): never => {
      const events = this.events.slice(-10).map((event) => JSON.stringify(event))
      throw new Error([`${problem} ${what}`, ...events, this.output].join('\n'))
    }
    const ended = this.ended.then(() => fail('the program ended before'))
    const late = pause(PATIENCE_MS, undefined, { ref: false }).then(() =>
      fail('waited in vain for'),
    )
    return Promise.race([coming, ended, late])
  }
}

/** Loaded when the first browser is there: a test that clicks nothing needs none. */
async function connect(address: string): Promise<Browser> {
  const { chromium } = await import('playwright-core')
  const browser = await chromium.connectOverCDP(address)
  browser.contexts()[0]?.setDefaultTimeout(PATIENCE_MS)
  return browser
}

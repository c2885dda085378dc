/*
 * Simulates the platform's app object: start-up, names and folders, the single-instance lock and
 * the ways to end the program. Importing it creates the one instance and schedules its ready
 * event. Quitting passes from here to the windows and comes back through lastWindowClosed or
 * windowStaysOpen; two flags tell a quit that is still being asked about from an end that is
 * settled.
 */
import fs from 'node:fs'
import path from 'node:path'
import type * as Electron from 'electron'
import { thisPc } from '../pc'
import { readWindowsState } from '../windows/state'
import { holdsInstanceLock, releaseInstanceLock, takeInstanceLock } from './instance-lock'
import { knownFolder } from './known-folders'
import { note } from './log'
import { Menu } from './menu'
import { openWindows } from './open-windows'
import { relaunchAfterExit } from './relaunch'
import { type Offers, PlatformObject, prevented } from './stand-in'

export class App extends PlatformObject implements Offers<Electron.App> {
  readonly isPackaged = process.env.SIM_PACKAGED === '1'
  readonly #package = JSON.parse(fs.readFileSync(path.resolve('package.json'), 'utf8'))
  /**
   * Field initialisers run in order, so the package must be read before this.
   */
  name: string = this.#package.productName ?? this.#package.name
  #paths = new Map<string, string>()
  #isReady = false
  #ready: Promise<void>
  #quitting = false
  #ended = false

  constructor() {
    super()
    // The program's entry has run to its end by then.
    this.#ready = new Promise((resolve) => {
      setImmediate(() => {
        // Set before the events, so that their listeners may already create windows.
        this.#isReady = true
        Menu.setDefault()
        this.emit('will-finish-launching')
        this.emit('ready', {}, {})
        // Comes after the ready event: listeners of that event run before anything that awaits
        // whenReady.
        resolve()
      })
    })
  }

  isReady = () => this.#isReady
  whenReady = () => this.#ready
  /** Most of the platform cannot be used before. */
  mustBeReady(what: string) {
    if (!this.#isReady) throw new Error(`${what} before app is ready`)
  }

  getName = () => this.name
  /**
   * A version in the simulated system's state wins over the one in package.json.
   */
  getVersion = (): string =>
    readWindowsState(thisPc().windows, 'system').programVersion ?? this.#package.version
  getLocale = () => 'zh-CN'
  getSystemLocale = () => 'zh-CN'
  getAppPath = () =>
    this.isPackaged ? path.join(thisPc().program, 'resources/app.asar') : process.cwd()
  getPath = (name: string) => this.#paths.get(name) ?? knownFolder(name, this.name)
  setPath(name: string, folder: string) {
    this.#paths.set(name, folder)
  }
  setAppUserModelId(id: string) {
    note('app-user-model-id', { id })
  }

  requestSingleInstanceLock() {
    const granted = takeInstanceLock((args, folder) => {
      note('second-start', { args })
      this.emit('second-instance', {}, args, folder, null)
    })
    if (!granted) note('lock-refused', { pid: process.pid })
    return granted
  }
  hasSingleInstanceLock = holdsInstanceLock
  releaseSingleInstanceLock = releaseInstanceLock

  relaunch(options?: Electron.RelaunchOptions) {
    note('relaunch')
    relaunchAfterExit(options)
  }

  /** Asks everybody: the program, then each window, then the program again. Anyone can say no. */
  quit() {
    // A second call during a quit does nothing, so before-quit is not emitted again.
    if (this.#quitting || this.#ended) return
    this.#quitting = true
    if (prevented(this, 'before-quit')) {
      this.#quitting = false
      return
    }
    // A window that agrees is destroyed only in a later turn, and the last one to go finishes the
    // quit through lastWindowClosed. If one of two windows refuses, the other still closes, but
    // the program stays.
    if (openWindows.size === 0) this.#finishQuit()
    else for (const window of [...openWindows]) if (openWindows.has(window)) window.close()
  }

  /** Asks nobody. The statement after the call still runs, as it does on the real platform. */
  exit(code = 0) {
    if (this.#ended) return
    // Before ready the process ends on the spot, without a quit event.
    if (!this.#isReady) process.exit(code)
    // Must precede the destroying: the last window reports to lastWindowClosed, which would
    // otherwise emit window-all-closed or start a quit.
    this.#ended = true
    for (const window of [...openWindows]) window.destroy()
    this.#end(code)
  }

  /** A window that refuses to close ends the quit that asked it. */
  windowStaysOpen() {
    this.#quitting = false
  }

  lastWindowClosed() {
    if (this.#ended) return
    // During a quit window-all-closed is skipped. Otherwise a listener to it decides what happens,
    // and without one the program quits.
    if (this.#quitting) this.#finishQuit()
    else if (this.listenerCount('window-all-closed') > 0) this.emit('window-all-closed')
    else this.quit()
  }

  #finishQuit() {
    if (prevented(this, 'will-quit')) {
      this.#quitting = false
      return
    }
    this.#ended = true
    this.#end(0)
  }

  #end(code: number) {
    this.emit('quit', {}, code)
    note('exit', { code, pid: process.pid })
    // Put off by a turn so that the caller's remaining statements run first.
    setImmediate(() => process.exit(code))
  }
}

export const app = new App()

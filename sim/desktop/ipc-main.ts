import type { IpcMain as ElectronIpcMain, IpcMainInvokeEvent } from 'electron'
import { type Offers, PlatformObject } from './stand-in'

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown

class IpcMain extends PlatformObject implements Offers<ElectronIpcMain> {
  #handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler) {
    if (this.#handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`)
    }
    this.#handlers.set(channel, handler)
  }

  handleOnce(channel: string, handler: Handler) {
    this.handle(channel, (event, ...args) => {
      this.removeHandler(channel)
      return handler(event, ...args)
    })
  }

  removeHandler(channel: string) {
    this.#handlers.delete(channel)
  }

  /** Answers a page's request; a test can ask in the place of a page. */
  async answer(channel: string, event: IpcMainInvokeEvent, ...args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return handler(event, ...args)
  }
}

export const ipcMain = new IpcMain()

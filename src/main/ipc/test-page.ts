/*
 * Plays the page and the program's shell for the request tests. A test registers handlers with
 * `context`, puts instances into `running` and calls `ask`, which goes through the simulated
 * `ipcMain`. `openWindow` does the reverse direction and records what the handlers send to the
 * page.
 */
import type { BrowserWindow, IpcMainInvokeEvent } from 'electron'
import { vi } from 'vitest'
import { ipcMain } from '../../../sim/desktop/ipc-main'
import { keepInPlace } from '../../modules/base/keep-in-place'
import type { BridgeRequests } from '../../shared/bridge/requests'
import type { ShellContext } from '../context'
import { TestContents } from '../screen/test-contents'
import { appConfig, saveLocalConfig } from '../settings/config'

const operatorsPage = new TestContents().asContents
// `handleRequests` checks with `mayAsk` who is asking, so this page has to be given its rights
// before the first request.
keepInPlace(operatorsPage, { isOwn: () => true, mayAsk: 'everything' })
const event = { sender: operatorsPage, senderFrame: { url: '' } } as IpcMainInvokeEvent

/** Asks the registered handlers as the page does, for tests; both ways carry copies. */
export async function ask<Channel extends keyof BridgeRequests>(
  channel: Channel,
  ...values: unknown[]
): Promise<ReturnType<BridgeRequests[Channel]>> {
  // Electron copies values between processes too. Cloning shows a value that can't be copied, such
  // as a function, as an error, and keeps tests from sharing objects with handlers.
  const reply = await ipcMain.answer(channel, event, ...structuredClone(values))
  return structuredClone(reply) as ReturnType<BridgeRequests[Channel]>
}

/** The instances that the program has at the moment; a test puts in what it needs. */
export const running = {
  window: null as unknown,
  store: null as unknown,
  handler: null as unknown,
  checker: null as unknown,
  cleaner: null as unknown,
  updater: null as unknown,
  client: null as unknown,
}

/**
 * The getters read `running` at each call, so a test can swap an instance after registration. The
 * cast hides members that are absent here.
 */
export const context = {
  appConfig,
  saveLocalConfig,
  handleCloseLogic: vi.fn(async () => {}),
  getMainWindow: () => running.window,
  getUnifiedQueueManager: () => running.store,
  getAutoPrintQueueHandler: () => running.handler,
  getPrinterHealthChecker: () => running.checker,
  getDirectoryListener: () => running.cleaner,
  getUpdateChecker: () => running.updater,
  getTerminalSocketClient: () => running.client,
} as unknown as ShellContext

/** A window that keeps what its page was sent. */
export function openWindow(members: Partial<Record<keyof BrowserWindow, unknown>> = {}) {
  const sent: unknown[][] = []
  // Each message is kept as one array, channel first and then its payload.
  const webContents = { isDestroyed: () => false, send: (...event: unknown[]) => sent.push(event) }
  // `members` comes last and replaces whole properties: with a `webContents` of its own, a test
  // records nothing in `sent`.
  running.window = { isDestroyed: () => false, webContents, ...members }
  return sent
}

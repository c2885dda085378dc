import fs from 'node:fs'
import { app, type BrowserWindow } from 'electron'
import { vi } from 'vitest'
import { initializeAutoPrintSystem } from '../../../print-system'
import { cleanupAllResources } from '../../../quit'
import { shellState } from '../../../shell-state'
import { OrderAbandon } from '../../order/order-abandon'
import { AutoPrintQueueHandlerV2 } from '../../print-queue-handler'
import { MemoryDisk } from '../../test-tools/memory-disk'
import { silence } from '../../test-tools/silence'
import { UnifiedQueueManager } from '../../unified-queue-manager'
import { WindowsCommonUtils } from '../../windows-common-utils'
import { breathe, forgetTimers, wind } from './test-clock'
import { decide } from './test-operator'
import { TestSocket } from './test-order-server'
import { testPc } from './test-pc'
import type { Program, TestShop } from './test-shop'

/** What the program that runs now has made, and what it reaches of its PC. */
const running = vi.hoisted(() => ({
  store: undefined as unknown,
  outbox: undefined as unknown,
  Handler: undefined as unknown,
  Checker: undefined as unknown,
  viewer: undefined as unknown,
  pdfWorker: undefined as unknown,
  fetchFile: async (_address: string, _target: string) => '',
  exchange: async (_address: string, _request: RequestInit): Promise<unknown> => undefined,
  askOperator: async (): Promise<number | null> => null,
}))

// Each program has instances of its own, as after a real start.
vi.mock('../../unified-queue-manager', async (original) => ({
  ...(await original<typeof import('../../unified-queue-manager')>()),
  getUnifiedQueueManager: () => running.store,
}))
vi.mock('../../order/order-abandon', async (original) => ({
  ...(await original<typeof import('../../order/order-abandon')>()),
  getOrderAbandon: () => running.outbox,
}))
vi.mock('../../../business-modules', async () => ({
  ...(await import('../../../terminal-socket-client')),
  getUnifiedQueueManager: () => running.store,
  get AutoPrintQueueHandlerV2() {
    return running.Handler
  },
  get PrinterHealthChecker() {
    return running.Checker
  },
  DirectoryListener: null,
}))

// The world around it.
vi.mock('ws', async () => ({ WebSocket: (await import('./test-order-server')).TestSocket }))
vi.mock('../../../ws-client/file-transfer', () => ({
  fetchFile: (address: string, target: string) => running.fetchFile(address, target),
}))
vi.mock('../../../shared/api-exchange', async (original) => ({
  ...(await original<typeof import('../../../shared/api-exchange')>()),
  exchange: (address: string, request: RequestInit) => running.exchange(address, request),
}))
vi.mock('../pdf-viewer', () => ({ findPreferredTool: () => running.viewer }))
vi.mock('../../pdf-worker/host', () => ({ getPdfWorkerHost: () => running.pdfWorker }))
vi.mock('../../notifications/floating-notification', () => ({
  FloatingNotification: class {
    showNotification() {}
    showNewOrderNotification() {}
  },
}))
vi.mock('../../../main/closing/task-recovery', () => ({
  showTaskRecoveryDialog: () => running.askOperator(),
}))
vi.mock('../../../main/settings/device-id', () => ({ getDeviceUniqueId: async () => 'device' }))
vi.mock('../../../queue-auto-start', () => ({ checkQueueAutoStartCondition: async () => true }))

/** A PC whose clock stands until it is wound, with an empty disk. */
export function setUpPc(): MemoryDisk {
  vi.useFakeTimers()
  silence()
  vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
  // What the real disk does must not take longer than the fake clock's next step.
  vi.spyOn(fs.promises, 'stat').mockImplementation(async (file) => fs.statSync(file))
  vi.spyOn(fs.promises, 'mkdir').mockImplementation(async (...args) => fs.mkdirSync(...args))
  return new MemoryDisk(app.getPath('userData'))
}

/** Starts the program as the shell does. Its disk may have faults that are to come. */
export async function startProgram(shop: TestShop, disk: MemoryDisk) {
  let isKilled = false
  const isOver = () => isKilled || !disk.hasPower
  const store = new UnifiedQueueManager()
  const outbox = new OrderAbandon()
  TestSocket.server = shop.answerCalls(isOver)
  const { jobList, windows, ...programs } = testPc(shop.world(isOver))
  Object.assign(WindowsCommonUtils, windows)
  Object.assign(running, programs, {
    store,
    outbox,
    Handler: class extends AutoPrintQueueHandlerV2 {
      override _loadNativePrinterModule() {
        this._printersNativeModule = jobList
      }
    },
    askOperator: () => {
      const { mainWindow } = shellState
      return decide(shop, store, () => shellState.mainWindow === mainWindow)
    },
  })
  Object.assign(shellState, { autoPrintQueueHandler: null, isQuitting: false })
  openWindow()
  await wind(500, isOver)

  const program: Program = {
    store,
    outbox,
    get handler() {
      return shellState.autoPrintQueueHandler as unknown as AutoPrintQueueHandlerV2
    },
    isOver,
  }
  return Object.assign(program, {
    /** The page's process crashes, and gets a new window. */
    crashPage() {
      shellState.terminalSocketClient?.disconnect()
      openWindow()
    },
    async quit() {
      shellState.isQuitting = true
      void cleanupAllResources()
      await wind(5000, isOver)
    },
    /** From one moment to the next. */
    async kill() {
      isKilled = true
      disk.endProgram()
      await breathe()
      forgetTimers()
      // The stand-ins remember every call.
      vi.clearAllMocks()
      for (const printer of shop.printers) printer.endHandOvers()
    },
  })
}

function openWindow() {
  const alive = { isDestroyed: () => false }
  const webContents = { ...alive, send() {}, async executeJavaScript() {} }
  shellState.mainWindow = { ...alive, webContents } as unknown as BrowserWindow
  void initializeAutoPrintSystem()
}

import { vi } from 'vitest'

/** What the program that runs now has made, and what it reaches of its PC. */
export const running = {
  store: undefined as unknown,
  outbox: undefined as unknown,
  Handler: undefined as unknown,
  Checker: undefined as unknown,
  /** starts a program: the viewer that prints, or an installer */
  spawn: (..._call: unknown[]): unknown => undefined,
  endAll(_kind: 'viewers' | 'installers') {},
  pdfWorker: undefined as unknown,
  fetchFile: async (_address: string, _target: string) => '',
  exchange: async (_address: string, _request: RequestInit): Promise<unknown> => undefined,
  /** Windows' own programs */
  runCommand: async (_file: string, _args: string[]): Promise<unknown> => ({
    success: true,
    stdout: '',
    stderr: '',
  }),
  /** a viewer, by its process number */
  isAtWork: (_pid: number) => false,
  isListed: async (_printerName: string): Promise<boolean | undefined> => true,
  isGone: async (_printerName: string) => false,
  isSpoolerStopped: async () => false,
  askOperator: async (_orders: string[]): Promise<number | null> => null,
}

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
vi.mock('node:child_process', async (original) => ({
  ...(await original<typeof import('node:child_process')>()),
  spawn: (...call: unknown[]) => running.spawn(...call),
}))
vi.mock('../../base/windows-command', async (original) => ({
  ...(await original<typeof import('../../base/windows-command')>()),
  runCommand: (file: string, args: string[]) => running.runCommand(file, args),
}))
vi.mock('../../windows-common-utils/listed-printers', () => ({
  isListed: (printerName: string) => running.isListed(printerName),
}))
vi.mock('../../windows-common-utils/spooler-service', async (original) => ({
  ...(await original<typeof import('../../windows-common-utils/spooler-service')>()),
  isSpoolerStopped: () => running.isSpoolerStopped(),
}))
vi.mock('../../windows-common-utils/gone', () => ({
  isGone: (printerName: string) => running.isGone(printerName),
}))
vi.mock('../../base/held-file', async (original) => ({
  ...(await original<typeof import('../../base/held-file')>()),
  waitUntilReadable: async () => {},
}))
vi.mock('../../pdf-worker/host', () => ({ getPdfWorkerHost: () => running.pdfWorker }))
vi.mock('../../notifications/floating-notification', () => ({
  FloatingNotification: class {
    showNotification() {}
    showNewOrderNotification() {}
  },
}))
vi.mock('../../../main/closing/task-recovery', () => ({
  showTaskRecoveryDialog: (orders: string[]) => running.askOperator(orders),
}))
vi.mock('../../../main/settings/device-id', () => ({ getDeviceUniqueId: async () => 'device' }))
vi.mock('../../../queue-auto-start', () => ({ checkQueueAutoStartCondition: async () => true }))

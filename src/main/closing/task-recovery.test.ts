import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import { type BrowserWindow, ipcMain } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { flags } from './exit-flag'
import { initTaskRecovery, showTaskRecoveryDialog } from './task-recovery'

interface Dialog extends EventEmitter {
  webContents: EventEmitter
  close(): void
}
const { opened } = vi.hoisted(() => ({ opened: [] as Dialog[] }))

vi.mock('electron', async (importActual) => ({
  ...(await importActual<typeof import('electron')>()),
  BrowserWindow: class extends EventEmitter {
    webContents = Object.assign(new EventEmitter(), {
      setWindowOpenHandler() {},
      session: { setPermissionRequestHandler() {}, setPermissionCheckHandler() {} },
    })
    isDestroyed = () => false
    show() {}
    constructor() {
      super()
      opened.push(this)
    }
    async loadFile(file: string) {
      this.emit('loaded', fs.readFileSync(file, 'utf8'))
    }
    close() {
      this.emit('closed')
    }
    destroy() {
      this.emit('closed')
    }
  },
}))

const answerFrom = (sender: unknown, answer: number) =>
  ipcMain.emit('recovery-dialog-result', { sender }, answer)
const pageFiles = () =>
  fs.readdirSync(thisPc().temp).filter((name) => name.startsWith('recovery-dialog-'))

async function open(taskNames: string[]) {
  const answer = showTaskRecoveryDialog(taskNames)
  const dialog = opened.at(-1) as Dialog
  const [page] = (await new Promise((resolve) =>
    dialog.once('loaded', (...pages) => resolve(pages)),
  )) as string[]
  return { answer, dialog, page }
}

const owner = { isDestroyed: vi.fn(() => false) }
beforeEach(() => {
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  owner.isDestroyed.mockReturnValue(false)
  initTaskRecovery({ getMainWindow: () => owner as unknown as BrowserWindow })
})
afterEach(() => {
  vi.useRealTimers()
  flags.forceQuit = false
})

test('only the dialog itself can answer, and it leaves nothing behind', async () => {
  const { answer, dialog, page } = await open(['A1', 'A2'])
  expect(page).toContain('检测到上次处理中异常结束的任务：A1、A2')
  expect(pageFiles()).toHaveLength(1)
  answerFrom(new EventEmitter(), 1)
  answerFrom(dialog.webContents, 0)
  expect(await answer).toBe(0)
  expect(ipcMain.listenerCount('recovery-dialog-result')).toBe(0)
  expect(pageFiles()).toEqual([])
})

test.each<[how: string, end: (dialog: Dialog) => unknown, answer: number | null]>([
  ['is closed', (dialog) => dialog.close(), 1],
  ['loses its page', (dialog) => dialog.webContents.emit('render-process-gone', {}, {}), 1],
  [
    'ends with the program',
    (dialog) => {
      flags.forceQuit = true
      dialog.close()
    },
    null,
  ],
  [
    'is closed by Windows together with its main window',
    (dialog) => {
      dialog.close()
      owner.isDestroyed.mockReturnValue(true)
    },
    null,
  ],
])('a dialog that %s', async (_how, end, expected) => {
  const { answer, dialog, page } = await open([])
  expect(page).toContain('检测到上次处理中异常结束的任务，')
  end(dialog)
  expect(await answer).toBe(expected)
})

test('a page that hangs does not lock the main window for longer than its countdown', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { answer, dialog } = await open(['A1'])
  const ended = vi.fn()
  dialog.once('closed', ended)
  vi.advanceTimersByTime(100_000)
  dialog.emit('ready-to-show')
  vi.advanceTimersByTime(15_000)
  expect(ended).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  expect(await answer).toBe(1)
})

test('without a main window nothing opens and nothing is decided', async () => {
  opened.length = 0
  initTaskRecovery({ getMainWindow: () => null })
  expect([await showTaskRecoveryDialog(['A1']), opened]).toEqual([null, []])
})

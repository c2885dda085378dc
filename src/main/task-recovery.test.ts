import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import { type BrowserWindow, ipcMain } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../sim/pc'
import { initTaskRecovery, showTaskRecoveryDialog } from './task-recovery'

interface Dialog extends EventEmitter {
  webContents: EventEmitter
  close(): void
}
const { opened } = vi.hoisted(() => ({ opened: [] as Dialog[] }))

vi.mock('electron', async (importActual) => ({
  ...(await importActual<typeof import('electron')>()),
  BrowserWindow: class extends EventEmitter {
    webContents = new EventEmitter()
    isDestroyed = () => false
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

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue()
  initTaskRecovery({ getMainWindow: () => ({ isDestroyed: () => false }) as BrowserWindow })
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

test.each([
  ['is closed', (dialog: Dialog) => dialog.close()],
  ['loses its page', (dialog: Dialog) => dialog.webContents.emit('render-process-gone', {}, {})],
])('a dialog that %s keeps the tasks', async (_how, end) => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { answer, dialog, page } = await open([])
  expect(page).toContain('检测到上次处理中异常结束的任务，')
  end(dialog)
  expect(await answer).toBe(1)
})

test('without a main window the tasks are kept and nothing opens', async () => {
  opened.length = 0
  initTaskRecovery({ getMainWindow: () => null })
  expect([await showTaskRecoveryDialog(['A1']), opened]).toEqual([1, []])
})

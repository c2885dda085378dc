import { app, type BrowserWindow, dialog, session } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { handleCloseLogic, initCloseFlow } from './close-flow'
import { flags } from './exit-flag'

const broken = () => {
  throw new Error('broken')
}
const window = { isMinimized: () => false, isDestroyed: () => false, destroy: vi.fn() }
const printing = vi.fn(async () => ({ processingTasks: [] as { id: string }[] }))
const cleanUp = vi.fn(async () => {})
const clearPageData = vi.fn(async () => {})
const showBox = vi.spyOn(dialog, 'showMessageBox')
const quit = vi.spyOn(app, 'quit')
const exit = vi.spyOn(app, 'exit')

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  const standIn = { clearStorageData: clearPageData } as unknown as Electron.Session
  vi.spyOn(session, 'defaultSession', 'get').mockReturnValue(standIn)
  showBox.mockResolvedValue({ response: 0, checkboxChecked: false })
  quit.mockReturnValue()
  exit.mockReturnValue()
  initCloseFlow({
    getMainWindow: () => window as unknown as BrowserWindow,
    checkProcessingPrintTasks: printing,
    cleanupAllResources: cleanUp,
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.resetAllMocks()
  flags.forceQuit = false
})

test.each([
  ['look at what prints', printing],
  ['clean-up', cleanUp],
  ["clearing of the page's data", clearPageData],
  ["window's end", window.destroy],
])('a failing %s does not keep the program open', async (_name, step) => {
  step.mockImplementation(broken)
  await handleCloseLogic()
  expect([flags.forceQuit, quit.mock.calls.length]).toEqual([true, 1])
  vi.advanceTimersByTime(3000)
  expect(exit).toHaveBeenCalledExactlyOnceWith(0)
})

test('a task that began to print behind the open question keeps the program open', async () => {
  printing.mockResolvedValueOnce({ processingTasks: [] })
  printing.mockResolvedValueOnce({ processingTasks: [{ id: 'A7' }] })
  await handleCloseLogic()
  expect(showBox.mock.lastCall?.at(-1)).toMatchObject({ title: '无法关闭' })
  expect([flags.forceQuit, quit.mock.calls]).toEqual([false, []])
})

/*
 * Sends the title bar's requests to a fake window and compares the recorded operations with the
 * expected order. The tray is faked too, while the exit flag is the real one. Before each test the
 * record, the icon and the flag are cleared, so no test depends on another.
 */
import fs from 'node:fs'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { hasHideOnStartup, removeHideOnStartup } from '../closing/exit-flag'
import { appConfig } from '../settings/config'
import { ask, context, openWindow, running } from './test-page'
import { register } from './window'

/**
 * Vitest moves vi.mock above the imports, so its factory can run before ordinary constants exist;
 * the state it shares with the tests is hoisted for that reason.
 */
const tray = vi.hoisted(() => ({ icon: null as object | null, canBeMade: true, balloons: [] }))
vi.mock('../screen/tray', () => ({
  getTray: () => tray.icon,
  createTray: () => {
    // With canBeMade false there is still no icon after the call, which is the case where a hidden
    // window would be lost.
    tray.icon = tray.canBeMade ? {} : null
  },
  showBalloonTip: (...texts: never[]) => tray.balloons.push(...texts),
}))

register(context)
fs.mkdirSync(app.getPath('userData'), { recursive: true })

/** The window's operations in the order of the calls. */
let done: string[]
beforeEach(() => {
  done = []
  removeHideOnStartup()
  Object.assign(tray, { icon: null, canBeMade: true, balloons: [] })
  // Notes the name and the argument, if any: hide() gives 'hide', setSkipTaskbar(false) gives
  // 'setSkipTaskbar false'. With || instead of ?? the false would vanish.
  const noting = (name: string) => (value?: boolean) => done.push(`${name} ${value ?? ''}`.trim())
  openWindow({
    // Derived from the record, so the second of two maximize requests finds the window maximized
    // and undoes it.
    isMaximized: () => done.at(-1) === 'maximize',
    isMinimized: () => true,
    isVisible: () => true,
    // Throws, to show that an error of the window does not reject the request.
    minimize: () => {
      throw new Error('refused')
    },
    ...Object.fromEntries(
      ['maximize', 'unmaximize', 'restore', 'focus', 'hide', 'setSkipTaskbar'].map((name) => [
        name,
        noting(name),
      ]),
    ),
  })
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.mocked(context.handleCloseLogic).mockReset()
})

test('the title bar works the window, and a refusal is no failure', async () => {
  await ask('maximize-window')
  await ask('maximize-window')
  await ask('focus-window')
  await ask('minimize-window')
  const forward = ['restore', 'focus', 'setSkipTaskbar false']
  expect(done).toEqual(['maximize', 'unmaximize', ...forward])
})

test('closing hides the window in the tray and says how it comes back', async () => {
  appConfig.minimize_to_tray = true
  await ask('close-window')
  expect(done).toEqual(['setSkipTaskbar true', 'hide'])
  expect(hasHideOnStartup()).toBe(true)
  expect(tray.balloons).toEqual([
    '程序已最小化到系统托盘',
    '点击此通知可重新打开窗口，右键托盘图标可退出。',
  ])
  expect(context.handleCloseLogic).not.toHaveBeenCalled()
})

test.each([
  ['the tray is not wanted', false, true],
  ['there can be no icon to bring the window back', true, false],
])('closing ends the program when %s', async (_reason, minimizeToTray, canBeMade) => {
  appConfig.minimize_to_tray = minimizeToTray
  tray.canBeMade = canBeMade
  let end = () => {}
  // The promise stays open until end() is called, so the test can see that the page gets no answer
  // while the close logic is still running.
  vi.mocked(context.handleCloseLogic).mockReturnValue(
    new Promise((resolve) => {
      end = resolve
    }),
  )
  const answered = vi.fn()
  const closing = ask('close-window').then(answered)
  await vi.waitFor(() => expect(context.handleCloseLogic).toHaveBeenCalledOnce())
  expect(answered).not.toHaveBeenCalled()
  end()
  await closing
  // The window was left alone and no flag written: the flag belongs to hiding, not to a program
  // that ends.
  expect([done, hasHideOnStartup()]).toEqual([[], false])
})

test('without a window nothing happens', async () => {
  // A destroyed window has to count as none, for closing too.
  running.window = { isDestroyed: () => true }
  await ask('focus-window')
  await ask('close-window')
  expect(context.handleCloseLogic).not.toHaveBeenCalled()
})

import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import type { BrowserWindow, WebContents } from 'electron'
import { expect, test, vi } from 'vitest'
import { getExitFlagPath, removeHideOnStartup, writeHideOnStartup } from './main/closing/exit-flag'
import { TestWindow } from './main/screen/test-window'
import { oncePageLoaded, shouldStartHiddenInTray, showFirst } from './main-window'
import { shellState } from './shell-state'

fs.mkdirSync(path.dirname(getExitFlagPath()), { recursive: true })

test.each`
  wasInTray | exitFlag                      | hidden
  ${true}   | ${'{"reason":"crash"}'}       | ${true}
  ${true}   | ${'{"reason":"crash_limit"}'} | ${true}
  ${true}   | ${'{"reason":"update"}'}      | ${true}
  ${true}   | ${'{"reason":"normal"}'}      | ${false}
  ${true}   | ${'{"reason":'}               | ${false}
  ${true}   | ${null}                       | ${false}
  ${false}  | ${'{"reason":"crash"}'}       | ${false}
`('in the tray before: $wasInTray, exit: $exitFlag', ({ wasInTray, exitFlag, hidden }) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  if (wasInTray) writeHideOnStartup()
  else removeHideOnStartup()
  fs.rmSync(getExitFlagPath(), { force: true })
  if (exitFlag) fs.writeFileSync(getExitFlagPath(), exitFlag)
  expect(shouldStartHiddenInTray()).toBe(hidden)
})

test('a window that somebody brought out of the tray before its page was painted does not go back', () => {
  const window = new TestWindow({})
  const inTray = { skipTaskbar: true, visible: false, minimized: false, maximized: false }
  shellState.pendingWindowStateRestore = inTray
  window.show()
  showFirst(window as unknown as BrowserWindow)
  expect(window.done).toEqual(['show'])
  expect(shellState).toMatchObject({ windowPlaced: true, pendingWindowStateRestore: null })
})

test('the error page that ends a failed load is not the page, and a failing frame is no failure', () => {
  const contents = new EventEmitter()
  const onLoaded = vi.fn()
  oncePageLoaded(contents as WebContents, onLoaded)
  const load = (failure?: number, isMainFrame = true) => {
    contents.emit('did-start-loading')
    if (failure) contents.emit('did-fail-load', {}, failure, '', '', isMainFrame)
    contents.emit('did-finish-load')
  }
  load(-6)
  expect(onLoaded).not.toHaveBeenCalled()
  // An aborted load makes way for the one that finishes.
  load(-3)
  load()
  expect(onLoaded).toHaveBeenCalledTimes(1)

  oncePageLoaded(contents as WebContents, onLoaded)
  load(-105, false)
  expect(onLoaded).toHaveBeenCalledTimes(2)
})

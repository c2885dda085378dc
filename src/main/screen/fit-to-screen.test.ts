/*
 * Checks the usual window size against small screens, then takes one window through its life:
 * moved on a large screen, maximised while the screen shrinks, made normal again and closed. The
 * fake window only stores its bounds; the screen's answer is swapped between steps, and events
 * make the window fit again.
 */
import { EventEmitter } from 'node:events'
import { type BrowserWindow, type Display, type Rectangle, screen } from 'electron'
import { expect, test, vi } from 'vitest'
import { fitToScreen, sizeOn } from './fit-to-screen'

const display = (width: number, height: number, x = 0) =>
  ({ workArea: { x, y: 0, width, height } }) as Display

test.each([
  { name: 'full HD', area: display(1920, 1040), size: { width: 1200, height: 800 } },
  { name: 'full HD at 150 %', area: display(1280, 672), size: { width: 1200, height: 672 } },
  { name: '1366 × 768 at 125 %', area: display(1093, 566), size: { width: 1093, height: 566 } },
])('the first window on $name', ({ area, size }) => expect(sizeOn(area)).toEqual(size))

test('the window shrinks with its screen, and may not shrink further', () => {
  let bounds: Rectangle = { x: 360, y: 120, width: 1200, height: 800 }
  let isMaximized = false
  const least = vi.fn()
  const window = Object.assign(new EventEmitter(), {
    getNormalBounds: () => bounds,
    isMaximized: () => isMaximized,
    isMinimized: () => false,
    setMinimumSize: least,
    setBounds: (changed: Rectangle) => {
      bounds = changed
    },
  })
  const on = vi.spyOn(screen, 'getDisplayMatching').mockReturnValue(display(1920, 1040))
  fitToScreen(window as unknown as BrowserWindow)
  window.emit('moved')
  expect(bounds).toEqual({ x: 360, y: 120, width: 1200, height: 800 })

  on.mockReturnValue(display(1280, 672))
  // While maximised the window keeps its normal bounds; they are adjusted at unmaximize.
  isMaximized = true
  screen.emit('display-metrics-changed')
  expect(bounds.height).toBe(800)
  isMaximized = false
  window.emit('unmaximize')
  // The width still fits, but 1280 - 1200 leaves at most 80 for x, so 360 becomes 80. The height
  // is cut to 672, which leaves 0 for y.
  expect(bounds).toEqual({ x: 80, y: 0, width: 1200, height: 672 })
  expect(least).toHaveBeenLastCalledWith(1200, 672)

  window.emit('closed')
  // Were the screen still listened to, the height would become 600.
  on.mockReturnValue(display(1024, 600))
  screen.emit('display-metrics-changed')
  expect(bounds.height).toBe(672)
})

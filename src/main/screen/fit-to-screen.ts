import { type BrowserWindow, type Display, screen } from 'electron'

/** The window's usual size. Below it pages get cramped, so only a small screen makes it smaller. */
const USUAL = { width: 1200, height: 800 }

/** The usual size, or what a small screen has left beside the taskbar. */
export function sizeOn({ workArea }: Pick<Display, 'workArea'>) {
  return {
    width: Math.min(USUAL.width, workArea.width),
    height: Math.min(USUAL.height, workArea.height),
  }
}

/** Keeps every edge within reach, also when the window comes to another screen or its screen is magnified. */
export function fitToScreen(window: BrowserWindow): void {
  const fit = () => {
    const place = window.getNormalBounds()
    const display = screen.getDisplayMatching(place)
    const { width, height } = sizeOn(display)
    window.setMinimumSize(width, height)
    const area = display.workArea
    const isTooLarge = place.width > area.width || place.height > area.height
    // One that fills its screen or lies on the taskbar is looked at when it is as usual again.
    if (!isTooLarge || window.isMaximized() || window.isMinimized()) return
    const size = {
      width: Math.min(place.width, area.width),
      height: Math.min(place.height, area.height),
    }
    window.setBounds({
      x: between(area.x, place.x, area.x + area.width - size.width),
      y: between(area.y, place.y, area.y + area.height - size.height),
      ...size,
    })
  }
  window.on('moved', fit)
  window.on('restore', fit)
  window.on('unmaximize', fit)
  screen.on('display-metrics-changed', fit)
  window.once('closed', () => screen.off('display-metrics-changed', fit))
}

const between = (least: number, value: number, most: number) =>
  Math.min(Math.max(least, value), most)

import type * as Electron from 'electron'
import { type Offers, PlatformObject } from './stand-in'

const size = { width: 1920, height: 1080 }
const workAreaSize = { width: 1920, height: 1040 }

class Screen extends PlatformObject implements Offers<Electron.Screen> {
  getPrimaryDisplay = () =>
    ({
      id: 1,
      scaleFactor: 1,
      size,
      workAreaSize,
      bounds: { x: 0, y: 0, ...size },
      workArea: { x: 0, y: 0, ...workAreaSize },
    }) as Electron.Display
  getAllDisplays = () => [this.getPrimaryDisplay()]
  getDisplayMatching = () => this.getPrimaryDisplay()
}

class NativeTheme extends PlatformObject implements Offers<Electron.NativeTheme> {
  #source: Electron.NativeTheme['themeSource'] = 'system'
  get themeSource() {
    return this.#source
  }
  set themeSource(source) {
    this.#source = source
    this.emit('updated')
  }
  get shouldUseDarkColors() {
    return this.#source === 'dark'
  }
}

export const screen = new Screen()
export const nativeTheme = new NativeTheme()

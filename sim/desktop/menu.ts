import type * as Electron from 'electron'
import { type Offers, PlatformObject } from './stand-in'

type Item = Electron.MenuItemConstructorOptions

/** A menu's entries; the tray draws them. */
export class Menu extends PlatformObject implements Offers<Electron.Menu> {
  static buildFromTemplate(template: Item[]) {
    return new Menu(template)
  }
  static setApplicationMenu(_menu: Menu | null) {}

  constructor(private readonly template: Item[] = []) {
    super()
  }

  get items() {
    return this.template as unknown as Electron.MenuItem[]
  }

  click(index: number) {
    const item = this.template[index]
    if (item?.enabled !== false) item?.click?.(item as never, undefined, {} as never)
  }
}

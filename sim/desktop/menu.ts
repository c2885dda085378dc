import type * as Electron from 'electron'
import { defaultMenu, menuRoles } from './menu-roles'
import { openWindows } from './open-windows'
import { type Offers, PlatformObject } from './stand-in'

type Item = Electron.MenuItemConstructorOptions

/** A menu's entries; the tray draws them, and a window when its Alt key is pressed. */
export class Menu extends PlatformObject implements Offers<Electron.Menu> {
  static #application: Menu | null | undefined

  static buildFromTemplate(template: Item[]) {
    return new Menu(template)
  }
  static getApplicationMenu = () => Menu.#application ?? null
  /** Holds for all windows, open and coming. */
  static setApplicationMenu(menu: Menu | null) {
    Menu.#application = menu
    for (const window of openWindows) window.setMenu(menu)
  }
  static setDefault() {
    if (Menu.#application === undefined) Menu.setApplicationMenu(new Menu(defaultMenu))
  }

  /** what can be clicked, submenus included */
  readonly #entries: Item[]

  constructor(template: Item[] = []) {
    super()
    this.#entries = template.flatMap(clickable)
  }

  get items() {
    return this.#entries as unknown as Electron.MenuItem[]
  }

  click(index: number, window?: Electron.BrowserWindow) {
    const item = this.#entries[index]
    if (item?.enabled !== false) item?.click?.(item as never, window, {} as never)
  }

  /** Clicks the entry that has these keys, e.g. "Control+Shift+I". */
  press(keys: string, window: Electron.BrowserWindow) {
    const isMeant = ({ accelerator = '' }: Item) =>
      accelerator.replace(/^(CommandOrControl|CmdOrCtrl|Ctrl)\b/, 'Control') === keys
    this.click(this.#entries.findIndex(isMeant), window)
  }
}

function clickable(item: Item): Item[] {
  if (Array.isArray(item.submenu)) return item.submenu.flatMap(clickable)
  const meaning = menuRoles[item.role as keyof typeof menuRoles]
  if (!meaning) return [item]
  const { label, accelerator, run } = meaning
  return [
    {
      label,
      accelerator,
      click: (_item, window) => run(window as Electron.BrowserWindow),
      ...item,
    },
  ]
}

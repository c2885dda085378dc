import type * as Electron from 'electron'
import type { Menu } from './menu'
import { button, SystemPage } from './system-page'

/** A window's menu, open until something in it is clicked. */
export function openMenuBar(menu: Menu, window: Electron.BrowserWindow) {
  const entries = menu.items.map(({ label }, index) => `<li>${button(label, index)}</li>`)
  const bar = new SystemPage({
    title: `menu: ${window.getTitle()}`,
    place: { left: 0, top: 0 },
    body: `<ul>${entries.join('')}</ul>`,
    onAnswer(answer) {
      bar.close()
      menu.click(answer, window)
    },
  })
  window.once('closed', () => bar.close())
}

import os from 'node:os'
import { app, BrowserWindow } from 'electron'
import { flags } from './main/closing/exit-flag'
import { ISOLATED, keepInPlace } from './modules/base/keep-in-place'
import { t } from './shared/messages'

/** Windows 10, version 1809 */
const MINIMUM = [10, 0, 17763]

/** Whether this Windows can run the program; a version that cannot be read is given the benefit. */
export function isWindowsSupported(release: string): boolean {
  const found = release.split('.').map(Number)
  if (!release || found.some(Number.isNaN)) return true
  for (const [place, wanted] of MINIMUM.entries()) {
    const part = found[place] ?? 0
    if (part !== wanted) return part > wanted
  }
  return true
}

/** On a Windows that is too old: tells the operator, and ends the program once that is read. */
export function stopOnOldWindows(): boolean {
  if (process.platform !== 'win32' || isWindowsSupported(os.release())) return false
  console.error(`[Main] Windows ${os.release()} is older than ${MINIMUM.join('.')}`)
  const window = new BrowserWindow({
    width: 480,
    height: 280,
    resizable: false,
    alwaysOnTop: true,
    show: false,
    title: t('main.system.verIncompatTitle'),
    webPreferences: ISOLATED,
  })
  keepInPlace(window.webContents)
  window.setMenu(null)
  window.once('ready-to-show', () => window.show())
  window.once('closed', () => {
    flags.forceQuit = true
    app.quit()
  })
  window
    .loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(noticePage())}`)
    .catch((error) => console.error('[Main] the version notice cannot be shown:', error))
  return true
}

function noticePage(): string {
  return `<!doctype html>
<meta charset="utf-8">
<title>${t('main.system.verIncompatTitle')}</title>
<style>
  :root { color-scheme: light dark; --accent: #1664c0 }
  body { margin: 0; height: 100vh; display: grid; place-content: center; justify-items: center;
    padding: 0 24px; box-sizing: border-box; text-align: center; user-select: none;
    font: 14px/1.6 "Segoe UI", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif }
  h1 { font-size: 18px; margin: 4px 0 8px }
  p { margin: 0 }
  button { margin-top: 20px; min-width: 96px; padding: 7px 20px; border: 0; border-radius: 6px;
    font: inherit; color: #fff; background: var(--accent) }
</style>
<div style="font-size: 32px">⚠️</div>
<h1>${t('main.system.verIncompatTitle')}</h1>
<p>${t('main.system.verIncompatBody1')}</p>
<p>${t('main.system.verIncompatBody2')}</p>
<button autofocus onclick="window.close()">${t('main.system.ok')}</button>`
}

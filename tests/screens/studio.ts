import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser, Page, Route } from 'playwright-core'
import { type Cloud, startCloud } from '../../sim/cloud'
import { terminalOf } from '../../sim/cloud/terminals'
import { launchBrowser } from '../../sim/desktop/bare-browser'
import { PATIENCE_MS } from '../../sim/patience'
import type { BridgeRequests } from '../../src/shared/bridge/requests'
import type { AppConfig } from '../../src/shared/records/app-config'
import type { Instead } from '../../ui/test-tools/fake-main-process'
import type {} from '../../ui/test-tools/in-page'
import { DEVICE } from '../../ui/test-tools/usual-answers'

export const LANGUAGES = ['zh-CN', 'zh-HK', 'en-US', 'ja-JP', 'ko-KR'] as const
/** The usual window, and all that a full HD screen has left at 150 %. */
export const SIZES = [
  { width: 1200, height: 800 },
  { width: 1280, height: 670 },
] as const

export interface Look {
  language: (typeof LANGUAGES)[number]
  isDark: boolean
  size: { width: number; height: number }
}

export interface Setting {
  /** the page's address, as "/login" */
  at: string
  /** the account that is logged in; nobody without it */
  as?: string
  /** what the browser's storage holds besides */
  storage?: Record<string, string>
  /** how requests of the main process go; without it a terminal that was set up long ago, with nothing to do */
  main?: { [Channel in keyof BridgeRequests]?: Instead<Channel> }
  config?: Partial<AppConfig>
  /** prepares the cloud, in which the terminal belongs to a store from its first question on */
  cloud?: (cloud: Cloud) => void
  /** the page's clock can be wound on with `page.clock`; a text is the time of the day at which it begins */
  clock?: string | true
}

export interface Stage {
  page: Page
  cloud: Cloud
  close(): Promise<void>
}

let browser: Promise<Browser> | undefined
/** One browser for the tests of a file. */
const theBrowser = () => {
  browser ??= launchBrowser(['--allow-file-access-from-files', '--font-render-hinting=none'])
  return browser
}
export async function closeStudio() {
  await (await browser)?.close()
  browser = undefined
  idle.usual.length = idle.wound.length = 0
}

/** Tabs that a test is done with. A new one takes longer to open than most tests to run. */
const idle: Record<'usual' | 'wound', Page[]> = { usual: [], wound: [] }

async function openTab(): Promise<Page> {
  const context = await (await theBrowser()).newContext({
    reducedMotion: 'reduce',
    timezoneId: 'Asia/Shanghai',
  })
  context.setDefaultTimeout(PATIENCE_MS)
  await context.addInitScript({ path: FAKES })
  return context.newPage()
}

const usualLook: Look = { language: 'zh-CN', isDark: false, size: SIZES[0] }
const FAKES = path.join('out/screens', 'in-page.js')
const PAGE = pathToFileURL(path.resolve('out/ui/index.html')).href

/** Opens a page of the built program with a made-up main process and a simulated cloud of its own. */
export async function openScreen(setting: Setting, look: Look = usualLook): Promise<Stage> {
  const cloud = await startCloud()
  const storage = { ...setting.storage }
  if (setting.as) {
    storage.access_token = `token of ${setting.as}`
    cloud.store.sessions.push({ token: storage.access_token, username: setting.as })
  }
  setting.cloud?.(cloud)
  // The settings page takes over the theme that the cloud remembers.
  const terminal = terminalOf(cloud.store, DEVICE)
  if (terminal) terminal.is_dark = Number(look.isDark)
  // A time of the day can be set once only.
  const kind = setting.clock ? 'wound' : 'usual'
  const isKept = typeof setting.clock !== 'string'
  const kept = isKept ? idle[kind].pop() : undefined
  const page = kept ?? (await openTab())
  const context = page.context()
  await page.setViewportSize(look.size)
  await context.route(/^https?:/, (route) => toCloud(route, cloud))
  const setUp = await context.addInitScript(
    ({ id, config, instead, storage }) => {
      if (sessionStorage.getItem('set up for') === id) return // the page is loaded again
      localStorage.clear()
      sessionStorage.clear()
      sessionStorage.setItem('set up for', id)
      for (const [key, text] of Object.entries(storage)) localStorage.setItem(key, text)
      const main = window.fakeMain
      void main.bridge.updateAppConfig(config)
      main.asked.length = 0
      for (const [channel, how] of Object.entries(instead)) {
        main.instead(channel as 'get-app-version', how as { never: true })
      }
    },
    {
      id: cloud.url,
      config: { language: look.language, is_dark: look.isDark, ...setting.config },
      instead: setting.main ?? {},
      storage,
    },
  )
  if (setting.clock && !kept) {
    const time = setting.clock === true ? '10:00' : setting.clock
    await page.clock.install({ time: new Date(`2027-03-01T${time}:00+08:00`) })
  }
  await page.goto(`${PAGE}#${setting.at}`)
  // What covers the page while it comes up; it hides nothing from a test that asks what is there.
  await page.locator('header').first().waitFor()
  await page.locator('.mask').waitFor({ state: 'detached' })
  return {
    page,
    cloud,
    async close() {
      try {
        await page.goto('about:blank')
        await setUp.dispose()
        await context.unrouteAll({ behavior: 'ignoreErrors' })
        if (isKept) idle[kind].push(page)
        else await context.close()
      } catch {
        await context.close() // it has crashed, say
      }
      await cloud.stop()
    },
  }
}

/** The page is built for fixed addresses; all of them lead to this page's own cloud. */
async function toCloud(route: Route, cloud: Cloud) {
  const { pathname, search } = new URL(route.request().url())
  try {
    const response = await route.fetch({ url: cloud.url + pathname + search, timeout: 0 })
    await route.fulfill({ response })
  } catch {
    await route.abort('connectionreset').catch(() => {}) // the page may have gone meanwhile
  }
}

/** Waits until a toast of the kind has come, also when it has left again. */
export const toastCame = ({ page }: Stage, kind: 'success' | 'error') =>
  page.waitForFunction((kind) => window.toasts.includes(kind), kind)

/** The next start of the program: a quit has emptied the browser's storage. Does not wait for the page. */
export async function startAgain(page: Page) {
  await page.evaluate(() => {
    localStorage.clear()
    sessionStorage.clear()
    history.replaceState(null, '', '#/')
  })
  await page.reload({ waitUntil: 'commit' })
}

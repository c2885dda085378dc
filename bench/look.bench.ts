import { openMetrics } from '../tests/screens/metrics'
import { openScreen } from '../tests/screens/studio'

const LANGUAGES = { 日本語: 'ja-JP', English: 'en-US', 한국어: 'ko-KR', 繁體中文: 'zh-HK' }

/** How long a new theme and a new language keep the page busy, with a day's pages open behind it. */
export async function benchLook(): Promise<string[]> {
  const { page, close } = await openScreen({ at: '/logs', as: 'demo' })
  const { read } = await openMetrics(page)
  // The thread's own time: what else runs on this machine does not count.
  const busy = async (act: () => Promise<unknown>) => {
    const before = (await read()).ThreadTime ?? 0
    await act()
    await page.evaluate(
      () => new Promise((painted) => requestAnimationFrame(() => setTimeout(painted))),
    )
    return (((await read()).ThreadTime ?? 0) - before) * 1000
  }
  for (const route of ['/print', '/settings']) {
    await page.evaluate((route) => location.assign(`#${route}`), route)
    await page.locator(route === '/print' ? '#jobs' : '.settings').waitFor()
  }
  const theme = await busy(() =>
    page.evaluate(() => window.fakeMain.tell('theme-changed', { is_dark: true })),
  )

  await page.locator('.settings nav button').nth(2).click()
  const choice = page.getByRole('combobox', { name: '界面语言' })
  const field = await page.locator('.el-select', { has: choice }).elementHandle()
  const times: number[] = []
  for (const [name, code] of Object.entries(LANGUAGES)) {
    await field?.click()
    const option = page.getByRole('option', { name })
    await option.hover()
    const change = async () => {
      await option.click()
      await page.locator(`html[lang="${code}"]`).waitFor()
    }
    times.push(await busy(change))
  }
  await close()
  const languages = times.map((time) => time.toFixed(0)).join(', ')
  return [
    `a new theme keeps the page busy for ${theme.toFixed(0)} ms, a language chosen for the first time for ${languages} ms`,
  ]
}

import { afterAll, expect, test } from 'vitest'
import japanese from '../../src/i18n/locales/ja-JP.json'
import { openMetrics } from './metrics'
import { closeStudio, openScreen, SIZES, startAgain } from './studio'

/** Longer looks like waiting. */
const AT_ONCE_MS = 100

test('the first painted frame has the operator’s theme and language, also after a quit', async () => {
  const look = { language: 'ja-JP', isDark: true, size: SIZES[0] } as const
  const { page, close } = await openScreen({ at: '/print' }, look)
  await page.addInitScript(noteLooks)
  await startAgain(page)
  await page.locator('nav').first().waitFor()
  const { looks, words } = await page.evaluate(() => window.seen)
  expect(looks).toEqual(['ja-JP dark'])
  expect(words).toContain(japanese.app.starting)
  await close()
})

test('a new theme and a new language are there at once, with the kit’s words and dates', async () => {
  const { page, close } = await openScreen({ at: '/logs', as: 'demo', clock: true })
  const months = page.locator('.el-date-range-picker__header:visible')
  const range = page.locator('.el-date-editor:visible')
  await range.click()
  expect(await months.first().textContent()).toContain('2027 年')
  await page.keyboard.press('Escape')

  const { read } = await openMetrics(page)
  // The thread's own time: what else runs on this machine does not count.
  const busy = async (act: () => Promise<unknown>) => {
    const before = await read()
    await act()
    await page.evaluate(
      () => new Promise((painted) => requestAnimationFrame(() => setTimeout(painted))),
    )
    return ((await read()).ThreadTime ?? 0) * 1000 - (before.ThreadTime ?? 0) * 1000
  }
  const theme = await busy(() =>
    page.evaluate(() => window.fakeMain.tell('theme-changed', { is_dark: true })),
  )
  expect(await page.locator('html').getAttribute('class')).toContain('dark')

  await page.evaluate(() => {
    location.hash = '#/settings'
  })
  await page.getByRole('button', { name: '程序设置' }).click()
  await page.getByRole('combobox', { name: '界面语言' }).click()
  const english = page.getByRole('option', { name: 'English' })
  await english.hover()
  const language = await busy(async () => {
    await english.click()
    await page.locator('html[lang="en-US"]').waitFor()
  })
  await page.evaluate(() => {
    location.hash = '#/logs'
  })
  await range.click()
  expect(await months.first().textContent()).toContain('March')
  expect(Math.max(theme, language), `theme ${theme}, language ${language}`).toBeLessThan(AT_ONCE_MS)
  await close()
})

declare global {
  interface Window {
    /** how the page has looked since something stands on it, and what it said first */
    seen: { looks: string[]; words: string }
  }
}

/** Runs in the page before all else: notes each look that a frame had. */
function noteLooks() {
  window.seen = { looks: [], words: '' }
  const { seen } = window
  const note = () => {
    const page = document.querySelector('#app')
    if (page?.childElementCount) {
      const { lang, classList } = document.documentElement
      const look = `${lang} ${classList.contains('dark') ? 'dark' : 'light'}`
      if (!seen.looks.includes(look)) seen.looks.push(look)
      seen.words ||= page.textContent ?? ''
    }
    requestAnimationFrame(note)
  }
  note()
}

afterAll(closeStudio)

import { afterAll, expect, test } from 'vitest'
import japanese from '../../src/i18n/locales/ja-JP.json'
import { closeStudio, openScreen, SIZES, startAgain } from './studio'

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

test('a new theme and a new language reach everything, the kit’s words and dates included', async () => {
  const { page, close } = await openScreen({ at: '/logs', as: 'demo', clock: true })
  const month = page.locator('.el-date-range-picker__header:visible').first()
  const day = page.locator('.el-date-editor:visible input').first()
  await day.click()
  expect(await month.textContent()).toContain('2027 年')
  await page.keyboard.press('Escape')

  await page.evaluate(() => window.fakeMain.tell('theme-changed', { is_dark: true }))
  await page.locator('html.dark').waitFor()
  await page.evaluate(() => {
    location.hash = '#/settings'
  })
  await page.getByRole('button', { name: '程序设置' }).click()
  const choice = page.getByRole('combobox', { name: '界面语言' })
  await page.locator('.el-select', { has: choice }).click()
  await page.getByRole('option', { name: 'English' }).click()
  await page.locator('html[lang="en-US"]').waitFor()
  await page.evaluate(() => {
    location.hash = '#/logs'
  })
  await day.click()
  expect(await month.textContent()).toContain('March')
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

/*
 * Checks that theme and language hold from the first frame and can change while the page runs. The
 * first test records the looks of a restarted page frame by frame through noteLooks, which leaves
 * its findings in window.seen for the test to fetch. The second switches both settings on a
 * running page and reads the date picker's heading before and after.
 */
import { afterAll, expect, test } from 'vitest'
import japanese from '../../src/i18n/locales/ja-JP.json'
import { closeStudio, openScreen, SIZES, startAgain } from './studio'

test('the first painted frame has the operator’s theme and language, also after a quit', async () => {
  const look = { language: 'ja-JP', isDark: true, size: SIZES[0] } as const
  const { page, close } = await openScreen({ at: '/print' }, look)
  // An init script runs only in documents loaded after it was added, so it has to be registered
  // before the restart.
  await page.addInitScript(noteLooks)
  await startAgain(page)
  await page.locator('nav').first().waitFor()
  const { looks, words, grounds } = await page.evaluate(() => window.seen)
  // Before the first words the window's own ground is seen, which the main process has painted.
  expect(grounds).toEqual(['rgba(0, 0, 0, 0)'])
  // A single frame with words in the light theme or another language would add a second entry and
  // fail this.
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
    /** the page's grounds before it says something, how it has looked since then, and its first words */
    seen: { grounds: string[]; looks: string[]; words: string }
  }
}

/** Runs in the page before all else: notes each look that a frame had. */
function noteLooks() {
  window.seen = { grounds: [], looks: [], words: '' }
  const { seen } = window
  // Keeps distinct values in the order they first appeared, so sixty equal frames leave one entry.
  const add = (list: string[], one: string) => void (list.includes(one) || list.push(one))
  const note = () => {
    const words = document.querySelector('#app')?.textContent?.trim()
    if (words) {
      const { lang, classList } = document.documentElement
      add(seen.looks, `${lang} ${classList.contains('dark') ? 'dark' : 'light'}`)
      seen.words ||= words
    } else if (document.querySelector('.start-icon')) {
      // Frames with neither words nor the start icon are not recorded, so an empty document adds
      // no ground.
      add(seen.grounds, getComputedStyle(document.body).backgroundColor)
    }
    // Books itself again for each frame and never stops, so a later change of look is noticed too.
    requestAnimationFrame(note)
  }
  note()
}

afterAll(closeStudio)

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { toast } from '../feedback'
import { setUpPage } from '../test-tools/test-page'
import { openManual, openMerchantSite } from './open-help'
import { useFrameTheme } from './useFrameTheme'

let page: Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  page = await setUpPage()
})
afterEach(() => vi.unstubAllGlobals())

test('in a frame, the theme follows the page around it and nobody else', () => {
  const parent = { postMessage: vi.fn() }
  vi.stubGlobal('parent', parent)
  const scope = effectScope()
  scope.run(useFrameTheme)
  expect(parent.postMessage.mock.calls).toEqual([[{ type: 'getThemeState' }, '*']])

  const themes = [
    [parent, { type: 'theme-change', isDark: true }],
    [window, { type: 'theme-change', isDark: false }],
    [parent, { type: 'resize', isDark: false }],
    [parent, null],
    [parent, { type: 'theme-change' }],
  ].map(([source, data]) => {
    window.dispatchEvent(Object.assign(new Event('message'), { source, data }))
    return [localStorage.getItem('theme'), document.documentElement.className]
  })
  const dark = ['dark', 'dark dark-theme']
  expect(themes).toEqual([dark, dark, dark, dark, ['light', '']])
  scope.stop()
})

test('help that the main process cannot show opens in a window, and a missing address is told', async () => {
  const open = vi.fn()
  vi.stubGlobal('open', open)
  await openManual()
  page.main.instead('open-manual-window', { error: 'no window' })
  await openManual()
  expect(open.mock.calls).toEqual([['https://releases.olvane.example/site/manual']])

  const warned = vi.spyOn(toast, 'warning').mockReturnValue()
  const address = '/auth/tenant/get-website-domain'
  for (const reply of [
    { data: { website_domain: 'https://inside.example' } },
    { website_domain: 'https://beside.example' },
    { data: {} },
    'unreachable' as const,
  ]) {
    page.cloud.replies[address] = reply
    await openMerchantSite()
  }
  const opened = [['https://inside.example'], ['https://beside.example']]
  expect(page.main.sentTo('open-external-url')).toEqual(opened)
  expect(warned).toHaveBeenCalledTimes(2)
})

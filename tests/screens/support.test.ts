import { deed } from './deed'
import { screen } from './screen'

screen('support', {
  'from the sidebar': {
    at: '/support',
    until: ({ page }) => page.getByRole('img').nth(1).waitFor(),
  },
  'from the wizard': {
    at: '/support?from=onboarding',
    until: ({ page }) => page.getByRole('link').first().waitFor(),
  },
  'the accounts': {
    at: '/support',
    until: ({ page }) => page.locator('section').last().scrollIntoViewIfNeeded(),
  },
})

deed('the merchants’ website opens', {
  asks: ['/auth/tenant/get-website-domain'],
  at: '/support',
  act: ({ page }) => page.getByRole('button', { name: '登录商家管理后台' }).click(),
  done: ({ page }) =>
    page.waitForFunction(() => window.fakeMain.sentTo('open-external-url').length > 0),
})

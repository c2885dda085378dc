import { expect, test } from 'vitest'
import { deed } from './deed'
import { screen } from './screen'
import { openScreen } from './studio'

screen('shell', {
  'the legal texts': {
    at: '/agreement',
    until: ({ page }) => page.getByRole('article').waitFor(),
  },
  'the privacy policy': {
    at: '/privacy',
    until: ({ page }) => page.getByRole('article').waitFor(),
  },
  'the operator is logged in': {
    at: '/print',
    as: 'demo',
    until: ({ page }) => page.getByText('demo', { exact: true }).waitFor(),
  },
  'the link is down': {
    at: '/print',
    main: { 'get-connection-status': { value: { connected: false, initialized: true } } },
    until: ({ page }) => page.getByRole('alert').waitFor(),
  },
  'the queue is paused': {
    at: '/support',
    until: async ({ page }) => {
      await page.evaluate(() =>
        window.fakeMain.tell('auto-print-queue-updated', { isPaused: true }),
      )
      await page.getByRole('alert').waitFor()
    },
  },
  'whose terminal it is takes long to find out': {
    at: '/print',
    main: { 'get-onboarding-completed': { value: false } },
    cloud: (cloud) => cloud.answer('/print/file-config/get-config', { hang: true }),
    until: ({ page }) => page.locator('.waiting').waitFor(),
  },
  'the close password was wrong': {
    at: '/support',
    main: { 'get-close-password-prompt': { value: { visible: true, error: true } } },
    until: async ({ page }) => {
      await page.getByRole('dialog').getByRole('alert').waitFor()
      await page.waitForFunction(() => document.activeElement?.id === 'close-password')
    },
  },
})

deed('the store’s administration is opened', {
  asks: ['/user/user/get-admin-domain'],
  at: '/support',
  as: 'demo',
  act: ({ page }) => page.getByRole('navigation').getByRole('button', { name: '后台' }).click(),
  done: ({ page }) =>
    expect
      .poll(() => page.evaluate(() => String(window.fakeMain.sentTo('open-external-url').at(-1))))
      .toMatch(/^https?:/),
})

test('when the cloud ends the login, no dialog of the page before covers the new one', async () => {
  const stage = await openScreen({ at: '/settings', as: 'demo' })
  const { page, cloud } = stage
  const dialog = page.getByRole('dialog')
  await page.locator('main li:visible').nth(1).getByRole('button').first().click()
  await dialog.waitFor()
  cloud.store.sessions = []
  await dialog.locator('.el-button--primary').click()
  await page.waitForURL(/#\/login$/)
  await dialog.waitFor({ state: 'hidden' })
  await stage.close()
})

test('an operator whose PC was up before its network gets his menu when the link stands', async () => {
  const profile = '/user/user/get-user-info'
  const { page, cloud, close } = await openScreen({
    at: '/print',
    as: 'demo',
    cloud: (cloud) => cloud.answer(profile, { status: 500 }),
  })
  await expect.poll(() => cloud.requests.some(({ path }) => path === profile)).toBe(true)
  cloud.answer(profile)
  const settings = page.getByRole('navigation').getByRole('button', { name: '设置' })
  expect(await settings.count()).toBe(0)
  // The answer to the first question may still be on its way.
  await expect
    .poll(async () => {
      await page.evaluate(() =>
        window.fakeMain.tell('connection-status-changed', { connected: true }),
      )
      return settings.count()
    })
    .toBe(1)
  await close()
})

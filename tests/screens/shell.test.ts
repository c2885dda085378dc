import { expect } from 'vitest'
import { deed } from './deed'
import { screen } from './screen'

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

/*
 * Covers the login page twice over: as states to be seen, and as deeds whose requests are refused
 * or left unanswered before they succeed. Small helpers find fields and buttons by position and
 * type, and the longer steps are built from them: openCaptcha asks for a code, which first changes
 * to the phone tab. Accounts of the simulated cloud decide which dialog follows a login. The steps
 * of a deed that run more than once must work again on the page as a failure left it.
 */
import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { captchaIsShown, solveCaptcha } from './captcha'
import { deed } from './deed'
import { screen } from './screen'
import { openScreen, type Stage, toastCame } from './studio'

/** Fields and buttons go by their place: the texts come in five languages. */
const fields = (page: Page) => page.locator('main form input:not([readonly], [type=checkbox])')
const dialog = (page: Page) => page.getByRole('dialog')
const submit = (page: Page) => page.locator('main [type=submit]').click()

async function logIn({ page }: Stage, username: string, password = 'demo1234') {
  // First is the account and last the password; what lies between, such as the choice of a store,
  // is left alone.
  await fields(page).first().fill(username)
  await fields(page).last().fill(password)
  await submit(page)
}

const showPhoneTab = ({ page }: Stage) => page.getByRole('tab').last().click()

async function askForCode(stage: Stage) {
  await showPhoneTab(stage)
  const { page } = stage
  await fields(page).first().fill('13800000000')
  // Leaves out the submit button and those with a title, so the last one remaining is the button
  // that sends the code.
  await page.locator('main form button:not([type=submit], [title])').last().click()
}

async function openCaptcha(stage: Stage) {
  await askForCode(stage)
  await captchaIsShown(stage)
}

/** The cloud has let the terminal go while the program ran. */
function letGo({ cloud: { store } }: Stage) {
  // Both are needed: no record of this terminal is left, and no store takes in a new device by
  // itself.
  store.new_devices_join_store = null
  store.terminals = []
}

screen('login', {
  'nothing filled in': {
    at: '/login',
    async until({ page }) {
      // The tags show that the form has come up in full; only then is the empty form sent.
      await page.locator('main .el-tag').last().waitFor()
      await submit(page)
      await page.locator('.el-form-item__error').last().waitFor()
    },
  },
  'an account with stores': {
    at: '/login?username=lin_daxue',
    async until({ page }) {
      // The account comes from the address, so only the password is typed. The wait ends when the
      // store is selected, not merely offered in the list.
      await fields(page).last().fill('demo1234')
      await page
        .locator('.el-select__selected-item:not(.is-transparent)')
        .getByText('大学路店')
        .waitFor()
    },
  },
  'an account of another company': {
    at: '/login?username=lin_beimen',
    until: ({ page }) => page.getByRole('alert').waitFor(),
  },
  'the captcha': { at: '/login', until: (stage) => openCaptcha(stage) },
  'icons that do not come': {
    at: '/login',
    cloud: (cloud) => cloud.answer('/auth/auto-auth/get-captcha', { status: 500 }),
    async until(stage) {
      await askForCode(stage)
      await toastCame(stage, 'error')
    },
  },
  'a code is on its way': {
    at: '/login',
    async until(stage) {
      await openCaptcha(stage)
      await solveCaptcha(stage)
      await stage.page.getByText(/^\d\ds$/).waitFor()
    },
  },
  'a new terminal': {
    at: '/login',
    async until(stage) {
      // Happens after the page has opened, so the terminal still had its store when it started.
      letGo(stage)
      await logIn(stage, 'demo')
      await dialog(stage.page).waitFor()
    },
  },
  'a terminal of another store': {
    at: '/login',
    async until(stage) {
      await logIn(stage, 'lin_chezhan')
      await dialog(stage.page).waitFor()
    },
  },
  'a made-up account name': {
    at: '/login',
    async until(stage) {
      await logIn(stage, 'u8f3k2x91')
      await dialog(stage.page).waitFor()
    },
  },
  'a new account name that is taken': {
    at: '/login',
    async until(stage) {
      const { page } = stage
      await logIn(stage, 'u8f3k2x91')
      // The last button of the dialog opens the field for a new name. "demo" exists already, so
      // sending it brings up the alert.
      await dialog(page).getByRole('button').last().click()
      await dialog(page).getByRole('textbox').fill('demo')
      await dialog(page).locator('[type=submit]').click()
      await dialog(page).getByRole('alert').waitFor()
    },
  },
})

const worked = (stage: Stage) => toastCame(stage, 'success')

test('the Tab key leads from field to field, past the buttons in them', async () => {
  const stage = await openScreen({ at: '/login' })
  const { page } = stage
  await fields(page).first().fill('demo')
  await page.keyboard.press('Tab') // to the store
  await page.keyboard.press('Tab')
  await page.keyboard.type('demo1234')
  // Works only if the second Tab reached the password. Had it stopped at a button inside a field,
  // the password would have gone nowhere and no success would follow.
  await page.keyboard.press('Enter')
  await worked(stage)
  await stage.close()
})

deed('an account logs in', {
  asks: ['/auth/auto-auth/login'],
  at: '/login?username=demo',
  // Typed just once: the form keeps the password after a failure, and the trial repeats only the
  // submit button.
  first: ({ page }) => fields(page).last().fill('demo1234'),
  act: ({ page }) => submit(page),
  done: worked,
})

deed('a code is sent', {
  asks: ['/auth/auto-auth/send-sms'],
  at: '/login',
  // Starts from the phone tab each time, because every try needs a captcha of its own;
  // solveCaptcha takes the newest one.
  async act(stage) {
    await openCaptcha(stage)
    await solveCaptcha(stage)
  },
  done: worked,
})

deed('a phone logs in', {
  asks: ['/auth/auto-auth/login-by-sms'],
  at: '/login',
  async first(stage) {
    const sent = { phone: '13800000000', code: '123456', scene: 'login' }
    // Putting the code into the store spares the sending, which has a deed of its own. The scene
    // must be "login" for this request.
    stage.cloud.store.sms_codes.push(sent)
    await showPhoneTab(stage)
    await fields(stage.page).first().fill(sent.phone)
    await fields(stage.page).last().fill(sent.code)
  },
  act: ({ page }) => submit(page),
  done: worked,
})

deed('a terminal joins its first store', {
  asks: ['/auth/auto-auth/login'],
  at: '/login',
  async first(stage) {
    letGo(stage)
    await logIn(stage, 'demo')
    await dialog(stage.page).waitFor()
  },
  // Presses the dialog's last button, which confirms. The dialog has to stay open after a failed
  // try, or the next press would find nothing.
  act: ({ page }) => dialog(page).getByRole('button').last().click(),
  done: worked,
})

deed('a terminal moves to another store', {
  asks: ['/auth/auto-auth/login'],
  at: '/login',
  async first(stage) {
    // This account belongs to another store than the terminal, so a question comes before the
    // move.
    await logIn(stage, 'lin_chezhan')
    await dialog(stage.page).waitFor()
  },
  act: ({ page }) => dialog(page).getByRole('button').last().click(),
  done: worked,
})

deed('a made-up account name is changed', {
  asks: ['/auth/auto-auth/change-username'],
  at: '/login',
  async first(stage) {
    await logIn(stage, 'u8f3k2x91')
    // Goes as far as the field for the new name, so that only the change itself is on trial.
    await dialog(stage.page).getByRole('button').last().click()
  },
  async act({ page }) {
    // Filling replaces the name from the last try, and Enter sends it without the button.
    await dialog(page).getByRole('textbox').fill('wang_1')
    await dialog(page).getByRole('textbox').press('Enter')
  },
  done: worked,
})

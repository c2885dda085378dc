/*
 * Brings the pages around an account into the states worth seeing: the profile, a forgotten
 * password, a merchant's registration and a reinstalled program. Each state names an address,
 * prepares the simulated cloud or the main process where needed, and then acts until the awaited
 * element is there. The deeds reuse the same steps to try single requests against a failing cloud.
 * Codes are put straight into the cloud's store, so no captcha has to be solved on the way.
 */
import type { Cloud } from '../../sim/cloud'
import { deed } from './deed'
import { screen } from './screen'
import type { Setting, Stage } from './studio'

/** Leaves the field, too, which ends with a button. */
const enterPhone = async ({ page }: Stage, phone: string) => {
  await page.locator('main form input').first().fill(phone)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
}
const withToken = (cloud: Cloud) => {
  // The code belongs to this phone and to the scene "reset"; enterCode types the same pair, so
  // both places must change together.
  cloud.store.sms_codes.push({ phone: '13900000000', code: '123456', scene: 'reset' })
}
const enterCode = async (stage: Stage) => {
  await enterPhone(stage, '13900000000')
  await stage.page.locator('main form input[maxlength="6"]').fill('123456')
  await stage.page.locator('main form [type="submit"]').click()
}
const newPassword = async ({ page }: Stage) => {
  // Both fields get the same password. Filling replaces what is there, so the step can be repeated
  // after a failed try.
  const fields = page.locator('input[autocomplete="new-password"]')
  await fields.nth(0).fill('secret1')
  await fields.nth(1).fill('secret1')
  await page.locator('main form [type="submit"]').click()
}

screen('profile', {
  'logged in': {
    at: '/profile',
    as: 'demo',
    until: ({ page }) => page.getByRole('definition').first().waitFor(),
  },
  'the cloud is away': {
    at: '/profile',
    as: 'demo',
    cloud: (cloud) => cloud.answer('/user/user/get-user-info', { status: 500 }),
    until: ({ page }) => page.getByRole('alert').waitFor(),
  },
})

screen('forgotten password', {
  'several stores': {
    at: '/onboarding',
    cloud: (cloud) => {
      // No store takes the device in, which is what makes the program begin with the wizard.
      cloud.store.new_devices_join_store = null
    },
    until: async (stage) => {
      // A PC without a store begins with the wizard.
      await stage.page.locator('section').waitFor()
      // Changing only the hash leaves the wizard within the running page, without a reload.
      await stage.page.evaluate(() => {
        location.hash = '#/forgot-password'
      })
      await enterPhone(stage, '13900000000')
      // The second select is awaited after the phone field has been left, so the picture includes
      // it.
      await stage.page.locator('.el-select').nth(1).waitFor()
    },
  },
  'nothing was typed': {
    at: '/forgot-password',
    until: async ({ page }) => {
      await page.locator('main form [type="submit"]').click()
      // Waiting for the second message makes sure that more than the first field has been marked.
      await page.locator('.el-form-item__error').nth(1).waitFor()
    },
  },
  'new password': {
    at: '/forgot-password',
    cloud: withToken,
    until: async (stage) => {
      await enterCode(stage)
      // Only the first of the two fields is filled and nothing is submitted, so the form stays
      // open in this half-typed state.
      await stage.page.locator('input[autocomplete="new-password"]').first().fill('secret')
    },
  },
  done: {
    at: '/forgot-password',
    cloud: withToken,
    until: async (stage) => {
      await enterCode(stage)
      await newPassword(stage)
      await stage.page.locator('main form').waitFor({ state: 'detached' })
    },
  },
})

const CODE = '135790'
/** of the simulated cloud's merchants */
const [OWNER_OF_TWO, LONG_AWAY, NEWCOMER] = ['13900000000', '13800000004', '13811112222']
/**
 * Gives the address and cloud of a registration, to be spread into a state or deed that adds its
 * own steps. The extra preparation runs last and can therefore change what was set up here.
 */
const merchant = (more: (cloud: Cloud) => void = () => {}): Setting => ({
  at: '/register',
  cloud: (cloud) => {
    const phones = [OWNER_OF_TWO, LONG_AWAY, NEWCOMER]
    // Replaces the list of codes: all three phones share one code, and no other code is valid.
    cloud.store.sms_codes = phones.map((phone) => ({ phone, code: CODE, scene: 'register' }))
    more(cloud)
  },
})
/** The page's one filled button, whatever the language calls it. */
const goOn = ({ page }: Stage) => page.locator('.register .el-button--primary').click()
/**
 * Types phone and code and goes on. What appears next depends on the phone: companies to choose
 * from, a single way on, or a new account.
 */
async function identify(stage: Stage, phone: string) {
  const fields = stage.page.locator('.register input')
  await fields.first().fill(phone)
  await fields.nth(1).fill(CODE)
  await goOn(stage)
}

screen('merchant registration', {
  'the phone': {
    ...merchant(),
    until: ({ page }) => page.locator('.register input').first().waitFor(),
  },
  'a merchant with companies': {
    ...merchant(),
    until: async (stage) => {
      await identify(stage, OWNER_OF_TWO)
      await stage.page.locator('.identity li').first().waitFor()
    },
  },
  'one who was away for long': {
    ...merchant(),
    until: async (stage) => {
      await identify(stage, LONG_AWAY)
      await stage.page.locator('.identity button').first().waitFor()
    },
  },
  'an account is made': {
    ...merchant((cloud) => cloud.answer('/auth/tenant/register-com-user', { hang: true })),
    // The request is left hanging in this state, so the waiting sign cannot vanish before it is
    // seen.
    until: async (stage) => {
      await identify(stage, NEWCOMER)
      await stage.page.locator('.register > .waiting').waitFor()
    },
  },
  'the store': {
    ...merchant(),
    until: async (stage) => {
      await identify(stage, NEWCOMER)
      await stage.page.locator('.opening input').first().waitFor()
    },
  },
  'the store is being made': {
    ...merchant(({ store }) => {
      // So large a value keeps the opening from finishing while its progress is on show.
      store.opening_rules.takes = 1e9
    }),
    until: async (stage) => {
      await identify(stage, NEWCOMER)
      await stage.page.locator('.opening input').first().fill('梧桐图文')
      await stage.page.locator('.opening input').nth(1).fill('梧桐路店')
      await goOn(stage)
      await stage.page.locator('.creating').waitFor()
    },
  },
})

deed('a merchant proves his phone', {
  asks: ['/auth/tenant/check-user'],
  ...merchant(),
  // Runs once for each fault and once more for the success. It fills both fields anew each time,
  // so it does not matter what a failed try left in them.
  act: (stage) => identify(stage, OWNER_OF_TWO),
  done: ({ page }) => page.locator('.identity li').first().waitFor(),
})

/**
 * The main process answers that the program was reinstalled, which brings up the choice instead of
 * the plain board.
 */
const reinstalled = { 'get-reinstall-marker': { value: true } } as const
screen('reinstalled', {
  'the store is still known': {
    at: '/print',
    main: reinstalled,
    until: ({ page }) => page.getByRole('definition').first().waitFor(),
  },
  'starting over takes its time': {
    at: '/print',
    main: reinstalled,
    until: async ({ page }) => {
      await page.locator('.choice > button').nth(1).click()
      await page.getByRole('dialog').waitFor()
    },
  },
})

deed('a phone sets a new password', {
  asks: ['/auth/password-reset/reset-password-by-phone'],
  at: '/forgot-password',
  cloud: withToken,
  // Checking the code is not on trial, so it happens once, up front. The deed then repeats only
  // the new password, and the form must survive each failure.
  first: async (stage) => {
    await enterCode(stage)
    await stage.page.locator('input[autocomplete="new-password"]').first().waitFor()
  },
  act: newPassword,
  done: ({ page }) => page.locator('main form').waitFor({ state: 'detached' }),
})

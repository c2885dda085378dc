/*
 * Drives the setup wizard from the phone check to the print board, against the simulated cloud and
 * a fake main process. The helpers build on one another: verify submits phone and code, bindStore
 * goes on to a confirmed store, bindDevice to the printers and configurePrinter to the details of
 * one. Screens and deeds stop at a step reached this way, while the tests after them cover what
 * spans steps, such as leaving, locking, focus and leftover logins. The helpers have to start at
 * the wizard's first step, because begin presses its button.
 */
import { expect, test } from 'vitest'
import type { Cloud } from '../../sim/cloud'
import chinese from '../../src/i18n/locales/zh-CN.json'
import { deed } from './deed'
import { CODE, mainButton, newcomer } from './newcomer'
import { screen } from './screen'
import { openScreen, type Stage } from './studio'

/** of the simulated cloud's people */
const OWNER = '13800000000'
const OWNER_OF_TWO = '13900000000'
const EMPLOYEE = '13700000000'

const begin = async (stage: Stage) => {
  await mainButton(stage).click()
  await stage.page.getByRole('textbox').first().waitFor()
}
/**
 * The same code does for each phone in the cloud's store, because newcomer registers it for all of
 * them.
 */
const enter = async ({ page }: Stage, phone: string) => {
  await page.getByRole('textbox').first().fill(phone)
  await page.getByRole('textbox').nth(1).fill(CODE)
}
async function verify(stage: Stage, phone: string) {
  await begin(stage)
  await enter(stage, phone)
  await mainButton(stage).click()
}

/**
 * Accepts the company step as it stands, without touching its combobox, then takes the first
 * store. Pressing the main button there only raises a question, so the message box has to be
 * confirmed as well.
 */
async function bindStore(stage: Stage) {
  await verify(stage, OWNER)
  await mainButton(stage).click()
  await stage.page.getByRole('radio').first().waitFor()
  await stage.page.getByRole('radio').first().click()
  await mainButton(stage).click()
  await stage.page.locator('.el-message-box .el-button--primary').click()
}
async function bindDevice(stage: Stage) {
  await bindStore(stage)
  // The main button is found by classes that the steps share. Without waiting for something that
  // belongs to the new step, the click could still hit the button of the step before.
  await stage.page.locator('strong').waitFor()
  await mainButton(stage).click()
}
/** Of the store's printers only the photo printer is in the cloud's list. */
const withoutPrinters = (cloud: Cloud) => {
  cloud.store.printers = []
}
const chooseInstalled = async ({ page }: Stage) => {
  await page.getByRole('button', { name: 'Front Desk Mono' }).click()
}
/**
 * Ends with the printer's details filled in but not sent, so that the deed below can send them in
 * its act, and 'the end' with one more press.
 */
async function configurePrinter(stage: Stage) {
  await bindDevice(stage)
  await chooseInstalled(stage)
  await mainButton(stage).click()
  await stage.page.locator('.el-checkbox').first().click()
}

screen('onboarding', {
  'a new terminal': {
    ...newcomer(),
    until: (stage) => mainButton(stage).waitFor(),
  },
  'phone check': {
    ...newcomer(),
    until: async (stage) => {
      await begin(stage)
      await enter(stage, OWNER)
    },
  },
  'no company of his own': {
    ...newcomer(),
    until: async (stage) => {
      await verify(stage, EMPLOYEE)
      await stage.page.getByRole('dialog').waitFor()
    },
  },
  'choice of the company': {
    ...newcomer(),
    until: async (stage) => {
      await verify(stage, OWNER_OF_TWO)
      await stage.page.getByRole('combobox').waitFor()
    },
  },
  'this PC and its store': {
    ...newcomer(),
    until: async (stage) => {
      await bindStore(stage)
      await stage.page.locator('strong').waitFor()
    },
  },
  'printers of the store and of the PC': {
    ...newcomer(),
    until: async (stage) => {
      await bindDevice(stage)
      await chooseInstalled(stage)
    },
  },
  'no printer found': {
    ...newcomer((cloud) => {
      // Both lists have to be emptied, since withoutPrinters leaves the photo printers in place.
      // The installed printers are emptied through main, which repeats newcomer's answers because
      // a new main replaces the spread one as a whole.
      withoutPrinters(cloud)
      cloud.store.photo_printers = []
    }),
    main: { ...newcomer().main, 'get-real-printer-list': { value: [] } },
    until: async (stage) => {
      await bindDevice(stage)
      await stage.page.locator('.empty').waitFor()
    },
  },
  'a printer for the cloud': {
    ...newcomer(withoutPrinters),
    until: configurePrinter,
  },
  'skipping the printer': {
    ...newcomer(withoutPrinters),
    until: async (stage) => {
      await verify(stage, OWNER)
      await mainButton(stage).click()
      await stage.page.locator('header .el-button').last().click()
      await stage.page.locator('.el-message-box').waitFor()
    },
  },
  'the end': {
    ...newcomer(withoutPrinters),
    until: async (stage) => {
      await configurePrinter(stage)
      await mainButton(stage).click()
      await stage.page.locator('section .el-tag').first().waitFor()
    },
  },
})

deed('the phone is checked', {
  asks: ['/auth/tenant/check-user'],
  ...newcomer(),
  // Stops short of the button, so that the request under test is caused by act and not by the
  // preparation.
  first: async (stage) => {
    await begin(stage)
    await enter(stage, OWNER)
  },
  act: (stage) => mainButton(stage).click(),
  done: ({ page }) => page.getByRole('combobox').waitFor(),
})

deed('this PC is bound', {
  asks: ['/print/terminal-bind/bind'],
  ...newcomer(),
  first: bindStore,
  act: (stage) => mainButton(stage).click(),
  done: ({ page }) => page.locator('.select-stage').waitFor(),
})

deed('the printer is recorded', {
  asks: ['/print/printer/create-guest'],
  ...newcomer(withoutPrinters),
  first: configurePrinter,
  act: (stage) => mainButton(stage).click(),
  done: ({ page }) => page.locator('.complete').waitFor(),
})

test('a new shop hears of its paused queue on the board, where it can start it', async () => {
  const { page, ...stage } = await openScreen(newcomer(withoutPrinters))
  await bindDevice({ page, ...stage })
  await page.locator('.select-stage').waitFor()
  const alarm = page.getByRole('alert').filter({ hasText: chinese.layout.queuePaused })
  // The queue is paused from the start, as newcomer's snapshot says. Counting only after the
  // printer step has appeared shows that the wizard itself keeps quiet about it.
  expect(await alarm.count()).toBe(0)
  await page.locator('header .el-button').last().click()
  await page.waitForURL(/#\/print$/)
  await alarm.waitFor()
  await stage.close()
})

test('a login that a power cut left in the wizard hinders nobody once it has ended', async () => {
  // This token is present from the start although the terminal belongs to no store, so the wizard
  // has to get through its steps in spite of it.
  const storage = { access_token: 'of the store that was opened yesterday' }
  const unbound = await openScreen({ ...newcomer(), storage })
  await bindDevice(unbound)
  await unbound.page.locator('.select-stage').waitFor()
  await unbound.close()

  // Where the terminal is bound already only the cloud knows it.
  const { main } = newcomer()
  // The main process still answers that onboarding is not completed, but newcomer's changes to the
  // cloud are left out. The board therefore has to open against the local answer.
  const bound = await openScreen({ at: '/print', main, storage })
  await bound.page.locator('nav').first().waitFor()
  expect(bound.page.url()).not.toContain('onboarding')
  await bound.close()
})

test('after its end the wizard reads no printers any more', async () => {
  const stage = await openScreen({ ...newcomer(), clock: true })
  const { page } = stage
  await bindDevice(stage)
  await page.locator('.select-stage li button').first().waitFor()
  const reads = () => page.evaluate(() => window.fakeMain.sentTo('get-real-printer-list').length)
  const before = await reads()
  // Proves first that the wizard does read repeatedly. Without this, the unchanged count after the
  // end would also pass if it had never repeated a read.
  await page.clock.runFor(3000)
  await expect.poll(reads).toBeGreaterThan(before)

  // The merchant's store has its printers: he is not asked.
  await page.locator('header .el-button').last().click()
  await page.waitForURL(/#\/print$/)
  const atTheEnd = await reads()
  // Twenty times the span that was enough for another read above, so a timer left running would
  // show in the count.
  await page.clock.runFor(60_000)
  expect(await reads()).toBe(atTheEnd)
  await stage.close()
})

test('while one thing runs, only the help page can be opened', async () => {
  const stage = await openScreen(newcomer())
  const { page, cloud } = stage
  const check = '/auth/tenant/check-user'
  // An answer that hangs keeps the check under way for as long as the test needs to look at the
  // locked page.
  cloud.answer(check, { hang: true })
  await begin(stage)
  await enter(stage, OWNER)
  await page.keyboard.press('Enter')
  // The second press comes while the first may still be running; the count of requests at the end
  // must nevertheless be one.
  await page.keyboard.press('Enter')
  await cloud.awaitRequest(check)
  const rest = page.locator('.lockable')
  expect(await rest.getAttribute('inert')).not.toBeNull()
  // An inert element cannot take the focus, so this works only while the help button lies outside
  // the locked part.
  await page.locator('.support').press('Enter')
  await page.waitForURL(/#\/support/)
  cloud.answer(check)
  // The check finishes while the help page is shown, so its result arrives when the wizard is not
  // on screen.
  await expect.poll(() => cloud.requests.at(-1)?.status).toBe(200)
  await page.goBack()
  // The choice waits for him.
  await page.getByRole('combobox').waitFor()
  expect(cloud.requests.filter(({ path }) => path === check)).toHaveLength(1)
  expect(await rest.getAttribute('inert')).toBeNull()
  await stage.close()
})

test('whoever reads the help page while the wizard ends comes back to the print board', async () => {
  const stage = await openScreen(newcomer())
  const { page } = stage
  await bindDevice(stage)
  await page.locator('.select-stage').waitFor()
  await page.evaluate(() => {
    const written = new Promise((resolve) =>
      window.addEventListener('written', () => resolve(true)),
    )
    // Holds back the end of the wizard until the test fires 'written'. The promise lives in the
    // page and survives the way to the help page, because only the hash changes and the document
    // is not loaded anew.
    window.fakeMain.answer('set-onboarding-completed', (() => written) as never)
  })
  await page.locator('header .el-button').last().click()
  await page.locator('.support').press('Enter')
  await page.waitForURL(/#\/support/)
  await page.evaluate(() => window.dispatchEvent(new Event('written')))
  // Clearing the marker is the sign that the wizard has carried on after the held answer. Going
  // back earlier could meet it half finished.
  const cleared = () => page.evaluate(() => window.fakeMain.sentTo('clear-reinstall-marker').length)
  await expect.poll(cleared).toBe(1)
  await page.goBack()
  await page.waitForURL(/#\/print$/)
  await stage.close()
})

test('the wizard is walked through by keyboard alone', async () => {
  const stage = await openScreen(newcomer(withoutPrinters))
  const { page } = stage
  const keys = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  // Each new step is expected to put the focus on its section, so the number of Tabs that follows
  // is counted from there. Polling allows for the time the step needs to appear.
  const stepHasFocus = () =>
    expect.poll(() => page.evaluate(() => document.activeElement?.localName)).toBe('section')
  const phone = page.getByRole('textbox').first()
  const phoneHasFocus = () =>
    expect.poll(() => phone.evaluate((field) => field === document.activeElement)).toBe(true)
  await mainButton(stage).focus()
  await keys('Enter')

  // Typed keys go to whatever has the focus, so typing before the field has it would lose digits.
  await phoneHasFocus()
  await page.keyboard.type(EMPLOYEE)
  await keys('Tab')
  await page.keyboard.type(CODE)
  await keys('Enter')
  // Not his company: he tries the phone of the merchant, whose field has the focus already.
  await page.getByRole('dialog').getByRole('button').first().press('Enter')
  await phoneHasFocus()
  // The employee's number must be gone, or the owner's would be typed in addition to it.
  expect(await phone.inputValue()).toBe('')
  await page.keyboard.type(OWNER)
  await keys('Tab')
  await page.keyboard.type(CODE)
  await keys('Enter')

  await stepHasFocus()
  // Before, the keys still reach the form that gives way to the companies.
  await page.locator('.tenant-select').waitFor()
  await keys('Tab', 'Tab', 'Enter')
  await stepHasFocus()
  await page.getByRole('radio').first().press('Enter')
  await keys('Tab', 'Enter')
  const question = page.locator('.el-message-box')
  await question.waitFor()
  // The key counts once somebody can have read the question.
  await expect
    .poll(async () => {
      // Presses again on each poll until the question is gone, since an early press may have no
      // effect.
      await page.keyboard.press('Enter')
      return question.isVisible()
    })
    .toBe(false)
  await stepHasFocus()
  await keys('Tab', 'Enter')
  await stepHasFocus()
  // Pressing on a locator focuses that element first, so the next two Tabs start from this
  // printer.
  await page.locator('.select-stage li button').first().press(' ')
  await keys('Tab', 'Tab', 'Enter')
  await page.getByRole('checkbox').first().press(' ')
  await mainButton(stage).press('Enter')
  await stepHasFocus()
  await keys('Tab', 'Enter')
  await page.waitForURL(/#\/print$/)
  await stage.close()
})

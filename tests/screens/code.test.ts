/*
 * Follows the focus through the places that send a code by SMS: first in the phone field, then in
 * the code field. Each place brings its setting, the way to its form and the act that sends. The
 * captcha is solved in between, and a running countdown shows that the code was sent.
 */
import { afterAll, expect, test } from 'vitest'
import { solveCaptcha } from './captcha'
import { mainButton, newcomer } from './newcomer'
import { closeStudio, openScreen, type Setting, type Stage } from './studio'

const SEND = '/auth/auto-auth/send-sms'

const phone = ({ page }: Stage) => page.locator('input[maxlength="11"]')
const code = ({ page }: Stage) => page.locator('.code input')
const press = ({ page }: Stage) => page.locator('.code button').click()
/**
 * Matches a countdown of two digits, such as "59s", which appears once the cloud has accepted the
 * request.
 */
const isSent = ({ page }: Stage) => page.getByText(/^\d\ds$/).waitFor()
const hasFocus = (field: ReturnType<typeof code>) =>
  field.evaluate((input) => input === document.activeElement)

type Act = (stage: Stage) => Promise<unknown>

const toPhoneLogin: Act = async (stage) => {
  await stage.page.getByRole('tab').last().click()
  await phone(stage).click()
}
const toCompanies: Act = (stage) => mainButton(stage).click()
/**
 * Builds on toCompanies, since the registration is reached from that step of the wizard.
 */
const toRegistration: Act = async (stage) => {
  await toCompanies(stage)
  await stage.page.locator('.phone-verify p .el-button').click()
  await stage.page.locator('.register').waitFor()
}
const byKey: Act = (stage) => phone(stage).press('Enter')

/** Each place that asks for a code: the way to it, and what sends one. */
test.each<[string, Setting, Act?, Act?]>([
  ['the login', { at: '/login' }, toPhoneLogin],
  ['a forgotten password', { at: '/forgot-password' }],
  ['the registration', { at: '/register' }],
  ['the registration, by the Enter key', { at: '/register' }, undefined, byKey],
  ['the choice of a company', newcomer(), toCompanies],
  ['the registration in the wizard', newcomer(), toRegistration],
  ['the registration in the wizard, by the Enter key', newcomer(), toRegistration, byKey],
])('the focus is where to type, the phone and then its code: %s', async (...place) => {
  // A place that names no act of its own sends with the button beside the code.
  const [, setting, first, send = press] = place
  const stage = await openScreen(setting)
  await first?.(stage)
  await expect.poll(() => hasFocus(phone(stage))).toBe(true)
  // Types into whatever has the focus instead of filling a field, just as a person would.
  await stage.page.keyboard.type('13800000000')
  await send(stage)
  await solveCaptcha(stage)
  await isSent(stage)
  await expect.poll(() => hasFocus(code(stage))).toBe(true)
  await stage.close()
})

test('whoever fills in another field while a code is sent stays there', async () => {
  const stage = await openScreen({ at: '/register' })
  // Holds the answer back, so that the focus can move while the request is under way.
  stage.cloud.answer(SEND, { hang: true })
  await phone(stage).fill('13800000000')
  await press(stage)
  await solveCaptcha(stage)
  // Without this wait the focus might move before the page has asked at all, and nothing would be
  // tested.
  await stage.cloud.awaitRequest(SEND)
  await phone(stage).focus()
  // Lifting the fault lets the held request be answered; the countdown then starts, and the focus
  // must not jump to the code.
  stage.cloud.answer(SEND)
  await isSent(stage)
  expect(await hasFocus(phone(stage))).toBe(true)
  await stage.close()
})

afterAll(closeStudio)

import { expect, test } from 'vitest'
import { createI18n } from 'vue-i18n'
import type { MessageKey } from './catalogue-keys'
import { withDeploymentValues } from './deployment-values'
import enUS from './locales/en-US.json'
import jaJP from './locales/ja-JP.json'
import koKR from './locales/ko-KR.json'
import zhCN from './locales/zh-CN.json'
import zhHK from './locales/zh-HK.json'

function shown(values: Parameters<typeof withDeploymentValues>[1], key: MessageKey): string {
  const messages = { 'en-US': withDeploymentValues(enUS, values) }
  return createI18n({ legacy: false, locale: 'en-US', messages }).global.t(key)
}

test.each<[MessageKey, string]>([
  ['register.phoneLoginSuffix', '+ initial password 908070'],
  ['forgotPassword.passwordResetToDefault', 'Password has been reset to 908070'],
  ['privacy.companyNameValue', 'Print & Co {$&|@}'],
  ['privacy.contactEmailValue', 'privacy@shop.test'],
  ['support.contactEmailValue', 'help@shop.test'],
  ['support.contactBusinessValue', '555-01 (Ann) QQ: 77'],
  ['support.contactClientValue', 'QQ: 88'],
])('the page shows the deployment value in %s', (key, text) => {
  const values = {
    initialPassword: '908070',
    company: 'Print & Co {$&|@}',
    privacyMail: 'privacy@shop.test',
    supportMail: 'help@shop.test',
    businessPhone: '555-01',
    businessPerson: 'Ann',
    businessQq: '77',
    serviceQq: '88',
  }
  expect(shown(values, key)).toBe(text)
})

test.each([
  [zhCN, '更新日期：2026年3月15日'],
  [zhHK, '更新日期：2026年3月15日'],
  [enUS, 'Last updated: March 15, 2026'],
  [jaJP, '本規約の更新日：2026年3月15日'],
  [koKR, '최종 수정일: 2026년 3월 15일'],
])('each language writes the date of the agreement in its own way: %#', (catalogue, text) => {
  const shownFor = (agreementDate: string) =>
    withDeploymentValues(catalogue, { agreementDate }).agreement.s10p3
  expect(shownFor('2026-03-15')).toBe(text)
  expect(shownFor('this spring')).toMatch(/this spring$/)
})

test('without values the samples stay, and the loaded file is never changed', () => {
  const before = structuredClone(enUS)
  withDeploymentValues(enUS, { phone: '1', initialPassword: '2' })
  expect(enUS).toEqual(before)
  expect(withDeploymentValues(enUS, {})).toEqual(before)
})

import { expect, test } from 'vitest'
import { createI18n } from 'vue-i18n'
import type { MessageKey } from './catalogue-keys'
import { withDeploymentValues } from './deployment-values'
import samples from './locales/en-US.json'

function shown(values: Parameters<typeof withDeploymentValues>[1], key: MessageKey): string {
  const messages = { 'en-US': withDeploymentValues(samples, values) }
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

test('without values the samples stay, and the loaded file is never changed', () => {
  const before = structuredClone(samples)
  withDeploymentValues(samples, { phone: '1', initialPassword: '2' })
  expect(samples).toEqual(before)
  expect(withDeploymentValues(samples, {})).toEqual(before)
})

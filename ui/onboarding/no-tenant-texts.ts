import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { useOnboardingStore } from '../stores/onboarding'

type Checked = Pick<
  ReturnType<typeof useOnboardingStore>['tenantConfirmData'],
  'mobileOccupied' | 'userId'
>

/** Why a phone has no company to choose: title and text. */
export function noTenantTexts({ mobileOccupied, userId }: Checked): [MessageKey, MessageKey] {
  if (!mobileOccupied) return ['onboarding.phoneNoCompany', 'onboarding.phoneNoCompanyDesc']
  // Who has no account of his own logs in as somebody's staff.
  return userId
    ? ['onboarding.mobileOccupiedTitle', 'onboarding.mobileOccupiedDesc']
    : ['onboarding.storeLoginAccountTitle', 'onboarding.storeLoginAccountDesc']
}

import type { Catalogue } from './catalogue-keys'

/** What the texts say about the operator of the service. Absent values leave the samples. */
export interface DeploymentValues {
  initialPassword?: string
  company?: string
  address?: string
  phone?: string
  supportMail?: string
  privacyMail?: string
  businessPhone?: string
  businessPerson?: string
  businessQq?: string
  serviceQq?: string
}

/** The catalogue with the deployment's values in place of the samples that the files hold. */
export function withDeploymentValues(samples: Catalogue, values: DeploymentValues): Catalogue {
  const catalogue = structuredClone(samples)
  const { register, forgotPassword, privacy, agreement, support } = catalogue

  function put<Group extends Record<Key, string>, Key extends string>(
    group: Group,
    keys: Key[],
    sample: string,
    value: string | undefined,
  ): void {
    if (!value) return
    const text = forMessageSyntax(value)
    for (const key of keys) {
      // A replacer function, because a plain string would give "$&" in the value a meaning.
      group[key] = group[key].replaceAll(sample, () => text) as Group[Key]
    }
  }

  const password = '352614'
  put(register, ['phoneLoginSuffix'], password, values.initialPassword)
  put(
    forgotPassword,
    ['passwordResetToDefault', 'adminResetDoneDesc'],
    password,
    values.initialPassword,
  )

  const company = samples.privacy.companyNameValue
  put(privacy, ['companyNameValue', 's11c1', 's13p2'], company, values.company)
  put(agreement, ['s1p1', 's10p2'], company, values.company)
  put(
    privacy,
    ['contactAddressValue', 's11c4'],
    samples.privacy.contactAddressValue,
    values.address,
  )

  const phone = samples.privacy.contactPhoneValue
  put(privacy, ['contactPhoneValue', 's11c3'], phone, values.phone)
  put(agreement, ['s9p3'], phone, values.phone)
  put(support, ['contactPhoneValue'], phone, values.phone)
  put(privacy, ['contactEmailValue'], samples.privacy.contactEmailValue, values.privacyMail)
  put(support, ['contactEmailValue'], samples.support.contactEmailValue, values.supportMail)

  const business = ['contactBusinessPhone', 'contactBusinessValue'] as const
  put(support, [...business], '130-0000-0000', values.businessPhone)
  put(support, [...business], 'Olvane', values.businessPerson)
  put(support, ['contactBusinessQq', 'contactBusinessValue'], '0000000001', values.businessQq)
  put(support, ['contactClientValue'], '0000000002', values.serviceQq)
  return catalogue
}

/** The page's message format gives these characters a meaning unless they stand as literals. */
function forMessageSyntax(value: string): string {
  return value.replace(/[@{}|]/g, (character) => `{'${character}'}`)
}

import type { Catalogue, MessageKey } from './catalogue-keys'

/** What the texts say about the operator of the service. An absent value leaves the sample. */
export interface DeploymentValues {
  initialPassword?: string
  /** when the user agreement was last changed, as 2024-01-31 */
  agreementDate?: string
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

interface Place {
  value: keyof DeploymentValues
  /** What stands for the value in the catalogue files. */
  sample: string
  keys: MessageKey[]
  /** how the texts write the value; as it stands without it */
  write?: (value: string) => string
}

/** The ways of writing a date in our languages: Japanese and both kinds of Chinese share one. */
const DATES = ['zh-CN', 'ko-KR', 'en-US'].map((language) => {
  const form = new Intl.DateTimeFormat(language, { dateStyle: 'long', timeZone: 'UTC' })
  return (date: string) => (Number.isNaN(Date.parse(date)) ? date : form.format(new Date(date)))
})
const SAMPLE_DATE = '2024-01-01'

function placesOf({ privacy, agreement, support }: Catalogue): Place[] {
  const write = DATES.find((inWords) => agreement.s10p3.includes(inWords(SAMPLE_DATE)))
  return [
    {
      value: 'agreementDate',
      sample: write?.(SAMPLE_DATE) ?? SAMPLE_DATE,
      keys: ['agreement.s10p3'],
      write,
    },
    {
      value: 'initialPassword',
      sample: '352614',
      keys: [
        'register.phoneLoginSuffix',
        'forgotPassword.passwordResetToDefault',
        'forgotPassword.adminResetDoneDesc',
      ],
    },
    {
      value: 'company',
      sample: privacy.companyNameValue,
      keys: [
        'privacy.companyNameValue',
        'privacy.s11c1',
        'privacy.s13p2',
        'agreement.s1p1',
        'agreement.s10p2',
      ],
    },
    {
      value: 'address',
      sample: privacy.contactAddressValue,
      keys: ['privacy.contactAddressValue', 'privacy.s11c4'],
    },
    {
      value: 'phone',
      sample: privacy.contactPhoneValue,
      keys: [
        'privacy.contactPhoneValue',
        'privacy.s11c3',
        'agreement.s9p3',
        'support.contactPhoneValue',
      ],
    },
    {
      value: 'privacyMail',
      sample: privacy.contactEmailValue,
      keys: ['privacy.contactEmailValue'],
    },
    {
      value: 'supportMail',
      sample: support.contactEmailValue,
      keys: ['support.contactEmailValue'],
    },
    {
      value: 'businessPhone',
      sample: '130-0000-0000',
      keys: ['support.contactBusinessPhone', 'support.contactBusinessValue'],
    },
    {
      value: 'businessPerson',
      sample: 'Olvane',
      keys: ['support.contactBusinessPhone', 'support.contactBusinessValue'],
    },
    {
      value: 'businessQq',
      sample: '0000000001',
      keys: ['support.contactBusinessQq', 'support.contactBusinessValue'],
    },
    { value: 'serviceQq', sample: '0000000002', keys: ['support.contactClientValue'] },
  ]
}

/** The catalogue with the deployment's values in place of the samples that the files hold. */
export function withDeploymentValues(samples: Catalogue, values: DeploymentValues): Catalogue {
  const catalogue = structuredClone(samples)
  for (const { value, sample, keys, write } of placesOf(samples)) {
    const given = values[value]
    if (!given) continue
    const text = asLiteral(write?.(given) ?? given)
    for (const key of keys) {
      const [group, name] = key.split('.') as [keyof Catalogue, string]
      const texts = catalogue[group] as Record<string, string>
      // A function, because a plain replacement string would give "$&" in the value a meaning.
      texts[name] = (texts[name] ?? '').replaceAll(sample, () => text)
    }
  }
  return catalogue
}

/** The page's message format gives these characters a meaning unless they are quoted. */
function asLiteral(value: string): string {
  return value.replace(/[@{}|]/g, (character) => `{'${character}'}`)
}

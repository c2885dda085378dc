import english from 'element-plus/es/locale/lang/en.mjs'
import { expect, test } from 'vitest'
import { ensureLocale, kitLocale, LANGUAGE_OPTIONS, showLocale } from './i18n'
import { setUpPage } from './test-tools/test-page'

/** The kit's components whose own words the page uses. */
const IN_USE = ['datepicker', 'inputNumber', 'messagebox', 'select'] as const

const textsOf = (value: unknown, name: string): [string, unknown][] =>
  typeof value === 'object' && value !== null
    ? Object.entries(value).flatMap(([key, inner]) => textsOf(inner, `${name}.${key}`))
    : [[name, value]]
const wordsOf = ({ el }: { el: object }) =>
  IN_USE.flatMap((part) => textsOf((el as Record<string, unknown>)[part], part))

test('the component kit speaks the page’s language, also to screen readers', async () => {
  await setUpPage()
  const inEnglish = new Map(wordsOf(english))
  for (const { value } of LANGUAGE_OPTIONS) {
    if (value === 'en-US') continue
    await ensureLocale(value)
    showLocale(value)
    const foreign = wordsOf(kitLocale.value).filter(
      ([name, text]) => inEnglish.get(name) === text && text !== 'OK',
    )
    expect(foreign, value).toEqual([])
  }
})

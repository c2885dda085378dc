import { readFileSync } from 'node:fs'
import { Converter } from 'opencc-js/cn2t'
import { describe, expect, test } from 'vitest'
import enUS from './locales/en-US.json'
import jaJP from './locales/ja-JP.json'
import koKR from './locales/ko-KR.json'
import zhCN from './locales/zh-CN.json'
import zhHK from './locales/zh-HK.json'

interface Tree {
  [name: string]: string | Tree
}
type Texts = [key: string, text: string][]

function textsOf(tree: Tree, prefix = ''): Texts {
  return Object.entries(tree).flatMap(
    ([name, value]): Texts =>
      typeof value === 'string' ? [[prefix + name, value]] : textsOf(value, `${prefix}${name}.`),
  )
}

const catalogues = {
  'zh-CN': textsOf(zhCN),
  'zh-HK': textsOf(zhHK),
  'en-US': textsOf(enUS),
  'ja-JP': textsOf(jaJP),
  'ko-KR': textsOf(koKR),
}
type Language = keyof typeof catalogues
const languages = Object.keys(catalogues) as Language[]

/** One line for each key, in catalogue order, followed by its placeholders. */
const manifest = readFileSync(new URL('./catalogue-manifest.txt', import.meta.url), 'utf8')
  .trimEnd()
  .split('\n')

const markup: Record<string, string[]> = {
  'login.swapBindDesc': ['<strong>', '</strong>'],
  'login.confirmSwapBind': ['<span class="highlight">', '</span>'],
  'login.randomAccountDesc': ['<span class="highlight-warn">', '</span>'],
  'onboarding.skipOpenStoreConfirm': ['<br>'],
  'reinstallChoice.resetWarning': ['<strong>', '</strong>'],
}

const withLineBreaks = [
  'onboarding.skipStoreBindWarning',
  'onboarding.skipPrinterConfigWarning',
  'program.unbindConfirm',
  'settings.unbindConfirmMsg',
  'settings.unbindConfirm',
  'update.gateWarningBody',
  'main.close.busyBody',
  'main.recovery.bodyWithTask',
  'main.integrity.body',
  'main.integrity.missingBody',
]
/** Two paragraphs only where the sentence is long. */
const longQuestion = 'onboarding.confirmNewStore'

const placeholder = /\{\w+\}/g
const atSign = "{'@'}"
const words = (text: string) =>
  text
    .replaceAll(atSign, '')
    .replace(placeholder, '')
    .replace(/<[^>]*>/g, '')

const han = /\p{Script=Han}/u
const kana = /[ぁ-ゖァ-ヺ]/
const hangul = /\p{Script=Hangul}/u
/** Also right in traditional Chinese, though it may stand for another character there. */
const sharedHan = new Set('台群床秘干厘凶游涌岳唇粽熏雇岩峰准占吃杰咸')
const toTraditional = Converter({ from: 'cn', to: 't' })
const simplifiedOnly = (text: string) =>
  [...text].some((character) => !sharedHan.has(character) && toTraditional(character) !== character)

/** The Han characters of an older national character set: what a reader there is used to see. */
function hanOf(encoding: string, leads: [number, number], firstTrail: number): Set<string> {
  const decoder = new TextDecoder(encoding)
  const characters = new Set<string>()
  for (let lead = leads[0]; lead <= leads[1]; lead++) {
    for (let trail = firstTrail; trail < 0xff; trail++) {
      characters.add(decoder.decode(Uint8Array.of(lead, trail)))
    }
  }
  return characters
}
const simplifiedHan = hanOf('gbk', [0xb0, 0xf7], 0xa1)
const japaneseHan = hanOf('shift_jis', [0x88, 0xea], 0x40)
const hanOutside = (usual: Set<string>, text: string) =>
  [...text].some((character) => han.test(character) && !usual.has(character))

/** Letters that every language writes alike. */
const languageNeutral = new Set([
  'support.contactEmailValue',
  'privacy.contactEmailValue',
  'support.contactBusinessPhone',
  'support.contactBusinessQq',
  'support.contactBusinessValue',
  'support.contactClientValue',
  'main.order.a6',
  'main.order.b4',
  'main.order.b5',
  'main.close.confirm',
  'main.system.ok',
  'main.tray.tooltip',
  'print.formatShrink.twoInOne',
  'print.formatShrink.threeInOne',
  'print.formatShrink.fourInOne',
  'print.shrink6Combined',
  'print.shrink8Combined',
  'print.shrink9Combined',
  'print.shrink16Combined',
  'print.shrinkCombined',
  'common.confirm',
])
const letters = (text: string) => text.match(/\p{L}/gu)?.length ?? 0
const isEnglish = (text: string) => /[a-z]/i.test(text) && !han.test(text)

const foreignScript: Record<Language, (text: string) => boolean> = {
  'zh-CN': (text) => kana.test(text) || hangul.test(text) || hanOutside(simplifiedHan, text),
  'zh-HK': (text) => kana.test(text) || hangul.test(text) || simplifiedOnly(text),
  'en-US': (text) => han.test(text) || kana.test(text) || hangul.test(text),
  'ja-JP': (text) => hangul.test(text) || hanOutside(japaneseHan, text),
  'ko-KR': (text) => han.test(text) || kana.test(text),
}

/** A text left in another language, as far as its letters can tell. */
const copied: Record<Language, (text: string) => boolean> = {
  'zh-CN': isEnglish,
  'zh-HK': isEnglish,
  'en-US': () => false,
  'ja-JP': (text) => !kana.test(text) && (letters(text) > 8 || isEnglish(text)),
  'ko-KR': (text) => !hangul.test(text),
}

describe.each(languages)('%s', (language) => {
  const texts = catalogues[language]
  /** The keys whose text has a fault: an empty list, or the whole list of what to mend. */
  const faulty = (isFaulty: (text: string, key: string) => boolean) =>
    texts.filter(([key, text]) => isFaulty(text, key)).map(([key]) => key)

  test('holds every key in order, with the placeholders that the callers fill', () => {
    const lines = texts.map(([key, text]) =>
      [key, ...(text.match(placeholder) ?? []).sort()].join(' '),
    )
    expect(lines).toEqual(manifest)
    expect(faulty((text) => text.trim() === '')).toEqual([])
  })

  test('has markup and line breaks only where the screens show them', () => {
    const marked = texts.filter(([, text]) => /[<>]/.test(text))
    expect(Object.fromEntries(marked.map(([key, text]) => [key, text.match(/<[^>]*>/g)]))).toEqual(
      markup,
    )
    const broken = faulty((text, key) => text.includes('\n') && key !== longQuestion)
    expect(broken.sort()).toEqual([...withLineBreaks].sort())
  })

  test('has no character that the message format reads as syntax', () => {
    expect(faulty((text) => /[|$%\\`\t\r@{}]/.test(words(text)))).toEqual([])
  })

  test('is written in its own script', () => {
    expect(faulty((text) => foreignScript[language](words(text)))).toEqual([])
  })

  test('is no copy of another language', () => {
    const isCopied = (text: string, key: string) =>
      /\p{L}/u.test(words(text)) && !languageNeutral.has(key) && copied[language](words(text))
    expect(faulty(isCopied)).toEqual([])
  })
})

test('zh-HK has one word for each thing, but for the old texts that stay as they are', () => {
  const others = catalogues['zh-HK'].filter(([, text]) =>
    /印表機|列印|佇列|軟體|賬|配置|日誌|文檔/.test(text),
  )
  expect(others.map(([key]) => key)).toEqual([
    'login.accountBadge',
    'register.registerSuccessDesc',
    'register.step3TitleOld',
    'register.step0Desc',
    'onboarding.printerSubtitle',
    'onboarding.detectedConfigDesc',
    'main.voice.printerPrefix',
    'main.queue.queueStarted',
    'main.queue.queuePaused',
    'main.queue.queueResumed',
  ])
})

import { afterEach, expect, test, vi } from 'vitest'
import type { MessageKey } from '../i18n/catalogue-keys'
import { getLanguage, initLanguage, setLanguage, t } from './messages'

const anyKey = (key: string) => key as MessageKey

afterEach(() => {
  initLanguage('zh-CN')
  vi.resetModules()
  vi.doUnmock('./packaged-files')
})

/** The lookup with catalogues of its own; a language without one has no texts. */
async function lookupWith(catalogues: Record<string, unknown>) {
  vi.resetModules()
  vi.doMock('./packaged-files', () => ({
    readPackagedJson: (file: string) => catalogues[file.replace(/^.*\/|\.json$/g, '')] ?? {},
  }))
  return import('./messages')
}

test('texts follow the language; an unknown code means Chinese', () => {
  expect(t('main.tray.quit')).toBe('退出')
  setLanguage('en-US')
  expect(t('main.tray.quit')).toMatch(/^[A-Z]\w+$/)
  expect(t('main.printError.store_no_printer')).not.toBe('')
  for (const unknown of ['en', 'en-us', '', undefined]) {
    setLanguage(unknown)
    expect(getLanguage()).toBe('zh-CN')
  }
})

test('a text missing in the language is taken from Chinese, one missing there is empty', async () => {
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const lookup = await lookupWith({
    'zh-CN': { a: { b: 'nested' }, 'a.b.c': 'flat' },
    'ja-JP': { a: { b: { c: 'too deep' } } },
  })
  lookup.setLanguage('ja-JP')
  expect(['a.b', 'a.b.c'].map((key) => lookup.t(anyKey(key)))).toEqual(['nested', 'too deep'])
  lookup.setLanguage('zh-CN')
  expect(lookup.t(anyKey('a.b.c'))).toBe('flat')
  expect(warnings).not.toHaveBeenCalled()
  const missing = ['a', 'a..b', 'a.b.length', 'a.b.0', 'constructor.name', '']
  expect(missing.map((key) => lookup.t(anyKey(key), { x: 1 }))).toEqual(missing.map(() => ''))
  expect(warnings.mock.calls.map(([text]) => text)).toEqual(
    missing.map((key) => expect.stringContaining(key)),
  )
  warnings.mockRestore()
})

test('parameters are put in as plain text, in their order', async () => {
  const lookup = await lookupWith({ 'zh-CN': { text: '{n} of {n}: {name} {other}{gone}' } })
  const params = { n: 3, name: '$& {other}', other: true, gone: undefined, unused: 1 }
  expect(lookup.t(anyKey('text'), params)).toBe('3 of 3: $& true true')
  expect(lookup.t(anyKey('text'), { n: 1 })).toBe('1 of 1: {name} {other}{gone}')
})

test('a damaged catalogue stops the start', async () => {
  vi.resetModules()
  vi.doMock('./packaged-files', () => ({ readPackagedJson: () => undefined }))
  await expect(import('./messages')).rejects.toThrow('zh-CN.json is missing or damaged')
})

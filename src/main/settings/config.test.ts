import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import * as packagedFiles from '../../shared/packaged-files'
import {
  appConfig,
  DEFAULT_APP_CONFIG,
  getLocalConfigPath,
  hasClosePassword,
  isConfigCorrupted,
  loadLocalConfig,
  resetLocalConfig,
  saveLocalConfig,
  setClosePassword,
  verifyClosePassword,
} from './config'

const file = getLocalConfigPath()
const backup = `${file}.bak`
const packaged = vi.spyOn(packagedFiles, 'readPackagedJson')

const read = (name = file) => JSON.parse(fs.readFileSync(name, 'utf8'))

function loadText(text: string) {
  fs.writeFileSync(file, text)
  loadLocalConfig()
}

beforeEach(() => {
  fs.rmSync(path.dirname(file), { recursive: true, force: true })
  fs.mkdirSync(path.dirname(file), { recursive: true })
  resetLocalConfig()
  packaged.mockReturnValue(undefined)
})

test('a first start writes the settings only to follow the packaged printer source', () => {
  loadLocalConfig()
  expect(fs.existsSync(file)).toBe(false)
  expect(appConfig).toEqual(DEFAULT_APP_CONFIG)

  packaged.mockReturnValue({ source: 'go' })
  loadLocalConfig()
  const followed = { printer_status_source: 'go', printer_status_source_origin: 'preset' }
  expect(read()).toEqual({ ...DEFAULT_APP_CONFIG, ...followed })
})

test('switches of any age are read, and members of other versions survive a save', () => {
  loadText('{"is_dark":"0","auto_start":0,"is_voice":"no","later":{"a":[1]},"__proto__":{"x":1}}')
  expect(appConfig).toMatchObject({
    is_dark: false,
    auto_start: false,
    is_voice: true,
    minimize_to_tray: true,
  })
  expect('x' in appConfig).toBe(false)
  expect(saveLocalConfig()).toBe(true)
  expect(read()).toMatchObject({ later: { a: [1] }, auto_start: false })
})

test.each(['{"language":"ja-', '', '\0\0\0', '[]', 'null', '"text"'])(
  'a damaged file gives way to its backup: %j',
  (damaged) => {
    fs.writeFileSync(backup, '{"language":"ja-JP"}')
    loadText(damaged)
    expect([appConfig.language, isConfigCorrupted()]).toEqual(['ja-JP', false])
    saveLocalConfig()
    expect(fs.readFileSync(backup, 'utf8')).toBe(damaged)
    expect(read().language).toBe('ja-JP')
  },
)

test('without a readable file the defaults hold, nothing is written, and no secret is logged', () => {
  packaged.mockReturnValue({ source: 'go' })
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {})
  fs.writeFileSync(backup, '')
  loadText('{"close_password":"hunter2"')
  expect(isConfigCorrupted()).toBe(true)
  expect(appConfig).toEqual(DEFAULT_APP_CONFIG)
  expect(fs.readFileSync(file, 'utf8')).toBe('{"close_password":"hunter2"')
  expect(complaints.mock.calls.join()).not.toContain('hunter2')
  complaints.mockRestore()

  resetLocalConfig()
  expect([isConfigCorrupted(), fs.existsSync(file)]).toEqual([false, false])
})

test('a wipe leaves nothing that a damaged file could bring back', () => {
  setClosePassword('hunter2')
  for (const is_dark of [true, false]) {
    appConfig.is_dark = is_dark
    saveLocalConfig()
  }
  fs.copyFileSync(file, `${file}.tmp`)
  expect(resetLocalConfig()).toBe(true)
  expect(fs.readdirSync(path.dirname(file))).toEqual([])
  loadText('{"is_dark":')
  expect(hasClosePassword()).toBe(false)
})

test.each([
  { stored: ['legacy', 'user'], preset: 'go', after: ['legacy', 'user'], saved: false },
  { stored: ['go', 'preset'], preset: 'legacy', after: ['legacy', 'preset'], saved: true },
  { stored: ['go', undefined], preset: 'go', after: ['go', 'preset'], saved: true },
  { stored: ['go', 'preset'], preset: 'go', after: ['go', 'preset'], saved: false },
  { stored: ['go', 'preset'], preset: 'other', after: ['go', 'preset'], saved: false },
])('printer source $stored with the packaged $preset', ({ stored, preset, after, saved }) => {
  packaged.mockReturnValue({ source: preset })
  const [printer_status_source, printer_status_source_origin] = stored
  loadText(JSON.stringify({ printer_status_source, printer_status_source_origin }))
  expect([appConfig.printer_status_source, appConfig.printer_status_source_origin]).toEqual(after)
  expect(fs.existsSync(backup)).toBe(saved)
})

test('the close password is kept as a hash only, also one that an earlier version stored', () => {
  loadText('{"close_password":" 1234"}')
  for (const name of [file, backup]) expect(fs.readFileSync(name, 'utf8')).not.toContain('1234"')
  expect(read().close_password).toBe(appConfig.close_password)
  const hash = appConfig.close_password
  loadLocalConfig()
  expect(appConfig.close_password).toBe(hash)
  expect([' 1234', '1234', '', hash].map(verifyClosePassword)).toEqual([true, false, false, false])

  loadText('{"close_password":{"a":1}}')
  expect(hasClosePassword()).toBe(false)
  loadText('{"close_password":5678}')
  expect(verifyClosePassword('5678')).toBe(true)
  expect(() => setClosePassword({})).toThrow()
  expect(verifyClosePassword('5678')).toBe(true)
  setClosePassword('  \t')
  expect([hasClosePassword(), verifyClosePassword('')]).toEqual([false, false])
  appConfig.close_password = '$scrypt$99999999,8,1$damaged'
  expect([hasClosePassword(), verifyClosePassword('5678')]).toEqual([true, false])
})

test('a save that fails says so and leaves the file as it was', () => {
  saveLocalConfig()
  const before = read()
  appConfig.language = 'ko-KR'
  fs.mkdirSync(`${file}.tmp`)
  expect(saveLocalConfig()).toBe(false)
  expect([read(), appConfig.language]).toEqual([before, 'ko-KR'])
})

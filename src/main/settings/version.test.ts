import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getAppId, getEnvConfig, resolveAppEnv } from '../../shared/environment'
import * as packagedFiles from '../../shared/packaged-files'
import { getEffectiveVersion } from './version'

const setPackaged = (isPackaged: boolean) => Object.assign(app, { isPackaged })

beforeEach(() => {
  vi.stubEnv('APP_ENV', undefined)
  vi.stubEnv('RELEASE_VERSION', undefined)
})
afterEach(() => {
  setPackaged(false)
  vi.unstubAllEnvs()
})

test('the environment comes from the variable, then the packaged file, and is else prod', () => {
  const file = vi.spyOn(packagedFiles, 'readPackagedJson')
  file.mockReturnValue(undefined)
  expect(resolveAppEnv()).toBe('prod')
  expect(getAppId()).toBe('com.quellbay.selfservice')
  file.mockReturnValue({ APP_ENV: 'test' })
  expect(resolveAppEnv()).toBe('test')
  vi.stubEnv('APP_ENV', '')
  expect(resolveAppEnv()).toBe('test')
  for (const mistyped of ['staging', 'TEST', 'Prod']) {
    vi.stubEnv('APP_ENV', mistyped)
    expect(resolveAppEnv()).toBe('prod')
  }
  vi.stubEnv('APP_ENV', 'test')
  expect(getEnvConfig()).toMatchObject({
    env: 'test',
    WEBSOCKET_URL: expect.stringMatching(/\/ws$/),
  })
  expect(getAppId()).toBe('com.quellbay.selfservice.test')
})

test('only a development run pretends to be another release, and only one that may exist', () => {
  vi.stubEnv('APP_ENV', 'test')
  vi.stubEnv('RELEASE_VERSION', '1.5.6-beta.2')
  expect(getEffectiveVersion()).toBe('1.5.6-beta.2')
  vi.stubEnv('RELEASE_VERSION', '')
  expect(getEffectiveVersion).toThrow('非法版本号: ')
  setPackaged(true)
  expect(getEffectiveVersion()).toBe('1.5.6')
})

import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryDisk } from '../../modules/test-tools/memory-disk'
import { silence } from '../../modules/test-tools/silence'
import { windPauses } from '../../modules/test-tools/wind-pauses'
import {
  appConfig,
  getLocalConfigPath,
  isConfigCorrupted,
  loadLocalConfig,
  resetLocalConfig,
  saveLocalConfig,
} from './config'

const file = getLocalConfigPath()
let disk: MemoryDisk
beforeEach(() => {
  silence()
  windPauses()
  disk = new MemoryDisk(path.dirname(file))
  disk.write(file, '\uFEFF{"language":"ja-JP","is_dark":true,"save_log_days":{}}')
  disk.write(`${file}.bak`, '{"language":"ko-KR"}')
})
afterEach(() => {
  resetLocalConfig()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('settings that another program holds for a moment are waited for', () => {
  disk.holdUntil(Date.now() + 300, file)
  loadLocalConfig()
  expect(isConfigCorrupted()).toBe(false)
  expect(appConfig).toMatchObject({ language: 'ja-JP', is_dark: true, save_log_days: 30 })
})

test('for longer, they are taken over later and lose nothing, nor what was changed since', () => {
  disk.holdUntil(Date.now() + 5000, file)
  loadLocalConfig()
  expect([appConfig.language, isConfigCorrupted()]).toEqual(['ko-KR', true])
  appConfig.auto_start = false
  expect(saveLocalConfig()).toBe(false)
  vi.advanceTimersByTime(6000)
  const joined = { language: 'ja-JP', is_dark: true, auto_start: false }
  expect([appConfig, isConfigCorrupted()]).toMatchObject([joined, false])
  expect(JSON.parse(disk.read(file))).toMatchObject(joined)
})

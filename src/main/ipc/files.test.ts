import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { getLocalLogger } from '../../modules/base/local-logger'
import { getInstallDirectory } from '../../modules/base/resource-path'
import { appConfig, getLocalConfigPath } from '../settings/config'
import { register } from './files'
import { ask, context, running } from './test-page'

register(context)

const settingsFile = path.join(app.getPath('userData'), 'config.json')
const logger = getLocalLogger()
const readJson = (file: string) => JSON.parse(fs.readFileSync(file, 'utf8'))

beforeEach(() => {
  running.cleaner = null
  fs.rmSync(settingsFile, { force: true })
  vi.restoreAllMocks()
  vi.spyOn(console, 'error').mockReturnValue()
})

test('the page writes into the operation log under known names only', async () => {
  const info = vi.spyOn(logger, 'info').mockReturnValue()
  expect(await ask('write-local-log', { action: 'LOGOUT', detail: 'bye' })).toEqual({
    success: true,
  })
  for (const action of ['AUTO_RETRY_INTERVAL_CHANGED', 'logout', 'toString']) {
    expect(await ask('write-local-log', { action })).toEqual({ success: true })
  }
  expect(info.mock.calls).toEqual([['logout', { detail: 'bye' }]])
  await expect(ask('write-local-log')).rejects.toThrow()

  vi.spyOn(logger, 'query').mockRejectedValue(new Error('disk'))
  const empty = { total: 0, page: 1, pageSize: 20, items: [] }
  expect(await ask('query-local-logs', { pageSize: 50 })).toEqual(empty)
})

test.each([
  [{ logSaveDays: 7.5, saveDays: 9 }, 7.5],
  [{ logSaveDays: '12' }, 12],
  [{ logSaveDays: 'abc' }, 30],
  [{ logSaveDays: {} }, 30],
  [{ logSaveDays: 0 }, 30],
  [{ logSaveDays: 400 }, 365],
  [{ logSaveDays: -3 }, 1],
  [{}, 30],
  [undefined, 30],
  [null, 30],
])('the clean-up options %j keep the operation log for %d days', async (options, days) => {
  const updateCleanupDays = vi.spyOn(logger, 'updateCleanupDays')
  expect(await ask('reload-file-cleanup-config', options)).toEqual({ success: true, save_days: 1 })
  expect(updateCleanupDays).toHaveBeenCalledWith(days)
  expect(readJson(getLocalConfigPath()).save_log_days).toBe(days)
})

test('the cleaner gets the given folders, else those of its settings file', async () => {
  const updateConfig = vi.fn()
  running.cleaner = { updateConfig }
  const settings = {
    monitorDirectory: 'D:\\a',
    auto_print_dir: 'D:\\b',
    temp_download_dir: 'D:\\c',
  }
  fs.writeFileSync(settingsFile, JSON.stringify(settings))
  await ask('reload-file-cleanup-config', { monitorDir: 'D:\\new' })
  await ask('reload-file-cleanup-config', { monitorDir: { a: 1 }, downloadDir: 5 })
  expect(updateConfig.mock.calls).toEqual([
    [{ monitorDir: 'D:\\new', downloadDir: '' }],
    [{ monitorDir: 'D:\\a', downloadDir: 'D:\\c' }],
  ])

  running.cleaner = null
  await ask('reload-file-cleanup-config', { downloadDir: 'D:\\new' })
  expect(readJson(settingsFile)).toEqual({ ...settings, temp_download_dir: 'D:\\new' })
})

test('a damaged settings file is told after the log days were taken over', async () => {
  fs.writeFileSync(settingsFile, '{"monitorDirectory"')
  expect(await ask('reload-file-cleanup-config', { logSaveDays: 5 })).toEqual({
    success: false,
    error: expect.any(String),
  })
  expect(appConfig.save_log_days).toBe(5)
  expect(fs.readFileSync(settingsFile, 'utf8')).toBe('{"monitorDirectory"')
})

test('the uninstall helper finds its data and itself outside the installation', async () => {
  Object.assign(app, { isPackaged: true })
  const folder = path.join(process.env.APPDATA as string, 'olvane-tavrik')
  const config = { device_unique_id: 'id', uninstall_token: 'token', tenant_id: 1, store_id: 2 }
  const save = (values: unknown) => ask('save-uninstall-config', values)
  expect(await save({ ...config, store_id: 1 })).toEqual({ success: true })
  expect(await save(config)).toEqual({ success: true })
  const written = fs.readFileSync(path.join(folder, 'uninstall-config.json'), 'utf8')
  expect(written).toBe(JSON.stringify(config, null, 2))
  const helper = 'uninstall-helper.exe'
  expect(fs.readFileSync(path.join(folder, helper))).toEqual(
    fs.readFileSync(path.join(getInstallDirectory(), helper)),
  )
  expect(await save(undefined)).toMatchObject({ success: false })
})

test('the outbox of abandoned orders answers with what still waits', async () => {
  expect(await ask('get-abandon-status')).toEqual({ pendingCount: 0, pendingList: [] })
  expect(await ask('retry-abandon-queue')).toEqual({ success: true, pendingCount: 0 })
  const { path: folder } = (await ask('get-default-download-path')) as { path: string }
  expect([path.basename(folder), fs.existsSync(folder)]).toEqual(['print_downloads', true])
})

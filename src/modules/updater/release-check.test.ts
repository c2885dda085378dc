import fs from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, type Fault, startCloud } from '../../../sim/cloud'
import type { LocalLogger } from '../base/local-logger'
import { silence } from '../test-tools/silence'
import { disk, newChecker } from './test-tools'

const CHECK = '/api/platform/update/check'

let cloud: Cloud
let log: LocalLogger
beforeEach(async () => {
  log = silence()
  disk.clear()
  cloud = await startCloud()
})
afterEach(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  await cloud.stop()
})

test('a release is offered aloud once, silently by polls, and not at all to a manual check', async () => {
  const release = cloud.offerRelease({ version: '1.6.0' })
  const offered = { ...release, platform: 'windows', arch: process.arch, channel: 'production' }
  const { checker, sent } = newChecker(cloud)
  checker.setRendererReady()
  await checker.check()
  expect(sent.splice(0)).toEqual([
    ['update-available', offered],
    ['update-mark-shown', { ...offered, _silent: false }],
  ])
  await checker.check(true, true)
  expect(sent.splice(0)).toEqual([['update-mark-shown', { ...offered, _silent: true }]])
  await checker.check(false)
  expect(sent).toEqual([])

  expect(checker.getState()).toBe('ready')
  expect(checker.getManifest()).toEqual(offered)
  expect(checker.selectedPackage).toMatchObject({ type: 'cold', url: release.packages?.cold?.url })
  expect(checker.getUpdateMark()).toEqual({ ...offered, markedAt: expect.any(String) })
  const found = { scene: 'check_found', currentVersion: '1.5.6', targetVersion: '1.6.0' }
  expect(log.info).toHaveBeenCalledWith('update_flow', { ...found, channel: 'production' })
  expect(cloud.notes).toEqual([])
})

test('until the page listens the latest news of each kind wait, in their order', async () => {
  cloud.offerRelease({ version: '1.6.0' })
  const { checker, sent } = newChecker(cloud)
  await checker.check()
  await checker.check(true, true)
  checker._sendOrUpdateEvent('update-download-failed', { error: 'E' })
  await checker.check(true, true)
  expect(sent).toEqual([])
  checker.setRendererReady()
  expect(sent.map(([event]) => event)).toEqual([
    'update-available',
    'update-download-failed',
    'update-mark-shown',
  ])
  checker.setRendererReady()
  expect(sent).toHaveLength(3)
})

test('a release that is withdrawn leaves nothing behind', async () => {
  cloud.offerRelease({ version: '1.6.0' })
  const { checker, sent } = newChecker(cloud)
  await checker.check()
  cloud.offerRelease({ channel: 'test' })
  await checker.check()
  checker.setRendererReady()
  expect(sent).toEqual([])
  expect(checker).toMatchObject({ state: 'idle', pendingManifest: null, selectedPackage: null })
  expect(disk.has('update-mark')).toBe(false)
})

test.each<[string | RegExp, Fault]>([
  ['维护中', { body: { code: 500, message: '维护中' } }],
  ['更新检查接口失败', { body: { code: '200' } }],
  ['更新检查接口失败', { body: 'null' }],
  ['更新检查响应格式错误', { body: { code: 200 } }],
  ['更新检查响应格式错误', { body: { code: 200, data: { hasUpdate: 'true' } } }],
  ['更新清单缺失或格式错误', { body: { code: 200, data: { hasUpdate: true } } }],
  [/JSON/, { garbage: true }],
  ['aborted', { transfer: 'cut' }],
])('a check that fails with %s keeps what was offered', async (text, fault) => {
  cloud.offerRelease({ version: '1.6.0' })
  const { checker, sent } = newChecker(cloud)
  await checker.check()
  const offered = checker.getManifest()
  cloud.answer(CHECK, fault)
  await checker.check(false)
  expect(checker.lastCheckError).toMatch(text)
  const error = checker.lastCheckError
  const entry = { scene: 'check_failed', currentVersion: '1.5.6', error }
  expect(log.warn).toHaveBeenCalledWith('update_flow', entry)
  expect(checker.getManifest()).toEqual(offered)
  expect(checker).toMatchObject({ state: 'ready', _consecutiveNoUpdates: 1 })

  // The body alone decides.
  cloud.answer(CHECK, { status: 500, body: { code: 200, data: { hasUpdate: false } } })
  await checker.check(false)
  expect(checker).toMatchObject({ lastCheckError: null, pendingManifest: null })
  expect(sent).toEqual([])
})

test('a platform that is silent or out of reach fails the check with a reason', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  cloud.answer(CHECK, { hang: true })
  const { checker } = newChecker(cloud)
  const check = checker.check()
  await cloud.awaitRequest(CHECK)
  await vi.advanceTimersByTimeAsync(10_000)
  await check
  expect(checker.lastCheckError).toBe('检查更新超时')

  // Several addresses of one host fail together, in an error without a text of its own.
  const { checker: lost } = newChecker({ url: 'http://localhost:1' })
  await lost.check()
  expect(lost.lastCheckError).toMatch('ECONNREFUSED')
})

test('an installer that waits on disk is offered without asking, until it is gone', async () => {
  cloud.offerRelease({ version: '1.6.0' })
  const { checker, sent } = newChecker(cloud)
  checker.setRendererReady()
  const filePath = disk.putInstaller(checker._getExeFileName('1.6.0'))
  const waiting = { version: '1.6.0', filePath, fromVersion: '1.5.6' }
  await checker.check()
  expect(sent.splice(0)).toMatchObject([
    ['update-available', { version: '1.6.0' }],
    ['update-mark-shown', { ...waiting, _silent: false }],
  ])
  await checker.check(true, true)
  expect(sent.splice(0)).toMatchObject([['update-cold-ready', waiting]])
  expect(checker.getState()).toBe('ready-to-apply')
  expect(cloud.requests).toHaveLength(1)

  fs.rmSync(filePath)
  await checker.check(true, true)
  expect(cloud.requests).toHaveLength(2)
  expect(checker).toMatchObject({ state: 'ready', coldUpdateInfo: null })
})

test('a download is left alone by checks, and its file is no installer before its end', async () => {
  cloud.offerRelease({ version: '1.6.0' })
  const { checker, sent } = newChecker(cloud)
  await checker.check()
  disk.putInstaller(checker._getExeFileName('1.6.0'), 'its first half')
  const check = checker.check()
  checker.downloading = true
  checker.state = 'downloading'
  checker.coldUpdateInfo = null
  await check
  await checker.check()
  await checker.start()
  checker.stop()
  expect(checker).toMatchObject({ state: 'downloading', coldUpdateInfo: null })
  checker.setRendererReady()
  expect(sent.at(-1)?.[1]).not.toHaveProperty('filePath')
  expect(cloud.requests).toHaveLength(2)
})

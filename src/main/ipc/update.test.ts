import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, type Fault, startCloud } from '../../../sim/cloud'
import { silence } from '../../modules/test-tools/silence'
import { disk, newChecker } from '../../modules/updater/test-tools'
import { ask, context, running } from './test-page'
import { register } from './update'

const platform = vi.hoisted(() => ({ releasePlatform: '' }))
vi.mock('../../shared/deployment', async (original) => {
  const { getDeployment } = await original<typeof import('../../shared/deployment')>()
  return { getDeployment: () => ({ ...getDeployment(), ...platform }) }
})

const setRendererUIReady = vi.fn()
const checkProcessingPrintTasks = vi.fn()
Object.assign(context, { setRendererUIReady, checkProcessingPrintTasks })
register(context)

let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud()
  platform.releasePlatform = cloud.url
})
afterAll(() => cloud.stop())
beforeEach(() => {
  silence()
  disk.clear()
  for (const address of [...cloud.faults.keys()]) cloud.answer(address)
  Object.assign(running, { window: null, updater: null })
})

const dataFile = (name: string) => path.join(app.getPath('userData'), name)

const noChecker = '更新检查器未初始化'
const noProgress = { percent: 0, transferred: 0, total: 0, speed: 0 }
test.each<[channel: Parameters<typeof ask>[0], answer: unknown, value?: unknown]>([
  ['check-for-update', { success: false, message: noChecker }],
  ['confirm-update-download', { success: false }],
  ['hide-update-prompt', { success: false }],
  ['cancel-update-download', { success: false }],
  ['retry-update-download', { success: false, message: noChecker }],
  ['get-update-manifest', null],
  ['update-get-state', { state: 'idle', progress: noProgress }],
  ['apply-cold-update', { success: false, error: noChecker }, { filePath: 'a', version: '1.6.0' }],
  ['get-cold-update-info', null],
  ['dismiss-cold-update', { success: false }],
  ['get-update-mark', null],
])('before there is an update checker, %s answers so', async (channel, answer, value) => {
  expect(await ask(channel, value)).toEqual(answer)
})

test('a page that is ready before the checker is remembered', async () => {
  expect(await ask('update-ui-ready')).toEqual({ success: true })
  expect(setRendererUIReady).toHaveBeenCalledWith(true)
})

test('a check by hand tells what is offered, and whether it is downloaded already', async () => {
  const { checker, sent } = newChecker(cloud)
  running.updater = checker
  expect(await ask('check-for-update')).toEqual({
    success: true,
    hasUpdate: false,
    manifest: null,
    alreadyDownloaded: false,
  })

  const { releaseDate } = cloud.offerRelease({ version: '1.6.0' })
  const offered = { success: true, hasUpdate: true, alreadyDownloaded: false }
  expect(await ask('check-for-update')).toMatchObject({ ...offered, manifest: { releaseDate } })

  const filePath = disk.putInstaller(checker._getExeFileName('1.6.0'))
  await ask('check-for-update')
  const manifest = { version: '1.6.0', updateType: 'cold', filePath, fromVersion: '1.5.6' }
  expect(await ask('check-for-update')).toMatchObject({
    ...offered,
    alreadyDownloaded: true,
    manifest: { ...manifest, releaseDate },
  })

  fs.rmSync(filePath)
  cloud.answer('/api/platform/update/check', { body: { code: 500, message: '稍后再试' } })
  expect(await ask('check-for-update')).toEqual({ success: false, message: '稍后再试' })
  expect(sent).toEqual([])
})

test.each([false, true])(
  'a stuck update is cleared away, with a checker: %s',
  async (hasChecker) => {
    const { checker } = newChecker(cloud)
    if (hasChecker) running.updater = checker
    disk.write('update-mark', { version: '1.6.0', updateType: 'cold' })
    disk.putInstaller('setup.exe')
    fs.writeFileSync(dataFile('.cold_update_marker'), '')
    // One that is being written cannot be removed.
    const remove = fs.rmSync
    vi.spyOn(fs, 'rmSync').mockImplementation((file, options) => {
      if (String(file).endsWith('updateData')) throw new Error('EBUSY')
      remove(file, options)
    })
    const cleaned = ['updateData/', '.cold_update_marker']
    expect(await ask('reset-update-state')).toEqual({
      success: true,
      cleaned: hasChecker ? ['update-mark.json', ...cleaned] : cleaned,
    })
    expect(fs.existsSync(dataFile('.cold_update_marker'))).toBe(false)
    expect(disk.has('update-mark')).toBe(!hasChecker)
    vi.restoreAllMocks()
  },
)

test('the task gate only informs', async () => {
  const found = { hasProcessingTasks: true, processingTasks: [], queuingCount: 2, orderNos: ['A1'] }
  checkProcessingPrintTasks.mockResolvedValueOnce(found).mockRejectedValueOnce(new Error('no'))
  const none = { blocked: false, processingCount: 0, queuingCount: 0, orderNos: [] }
  const counted = { blocked: true, processingCount: 0, queuingCount: 2, orderNos: ['A1'] }
  expect(await ask('check-update-task-gate')).toEqual({ success: true, ...counted })
  expect(await ask('check-update-task-gate')).toEqual({ success: false, ...none })
})

test.each([
  [undefined, '20'],
  [0, '20'],
  ['many', '20'],
  [-5, '1'],
  [500, '100'],
  ['7', '7'],
])('the history is asked for in sound numbers: %s', async (limit, asked) => {
  const answer = await ask('get-update-versions', { limit, currentVersion: '9.9.9' })
  expect(answer).toMatchObject({ success: true, data: { channel: 'production' } })
  expect(answer.data.items[0]?.version).toBe(cloud.store.releases[0]?.version)
  expect(cloud.requests.at(-1)?.query).toEqual({
    project_id: 'self_print',
    channel: 'production',
    currentVersion: '1.5.6',
    platform: 'windows',
    arch: process.arch,
    limit: asked,
  })
})

test.each<[what: string, fault: Fault, isLatest: boolean]>([
  ['no JSON', { body: 'busy' }, false],
  ['no list', { body: { success: true, data: {} } }, true],
  ['a refusal', { body: { success: 'true', data: { items: [] } } }, false],
])('%s is no list of releases', async (_what, fault, isLatest) => {
  cloud.answer('/api/updates/*', fault)
  expect(await ask('get-update-versions')).toEqual({ success: false, data: { items: [] } })
  const data = isLatest ? {} : null
  expect(await ask('get-latest-version')).toEqual({ success: isLatest, data })
})

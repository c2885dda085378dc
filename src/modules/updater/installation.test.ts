import fs from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { app } from 'electron'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '../../../sim/cloud'
import { thisPc } from '../../../sim/pc'
import { addCommandFault, changeWindowsState } from '../../../sim/windows/state'
import type { PrintQueueHandler } from '../../main/collaborators'
import { shellState } from '../../shell-state'
import type { LocalLogger } from '../base/local-logger'
import { silence } from '../test-tools/silence'
import type { UpdateChecker } from '.'
import { disk, newChecker } from './test-tools'

vi.mock('../../shared/time-limit', async (original) => ({
  ...(await original<object>()),
  delay: async () => {},
}))

const pc = thisPc()
const exit = vi.spyOn(app, 'exit').mockReturnValue()
const goOn = vi.fn()
const queue = {
  isPaused: false,
  hasEnded: false,
  pauseQueue: vi.fn(),
  resumeQueue: vi.fn(),
  _handOvers: { stop: vi.fn(() => goOn), endViewers: vi.fn() },
  endForceFinalized: vi.fn(),
}
let cloud: Cloud
let log: LocalLogger
let checker: UpdateChecker
let sent: [event: string, payload: Record<string, unknown>][]

beforeAll(async () => {
  cloud = await startCloud()
  shellState.autoPrintQueueHandler = queue as unknown as PrintQueueHandler
})
afterAll(() => cloud.stop())
beforeEach(() => {
  log = silence()
  disk.clear()
  Object.assign(app, { isPackaged: true })
  cloud.offerRelease({ size: 2000 })
  ;({ checker, sent } = newChecker(cloud))
})
afterEach(() => {
  vi.useRealTimers()
  Object.assign(app, { isPackaged: false })
  queue.hasEnded = false
  shellState.isUpdating = false
  exit.mockClear()
  queue.pauseQueue.mockClear()
  queue.resumeQueue.mockClear()
  queue._handOvers.stop.mockClear()
  goOn.mockClear()
  changeWindowsState(pc.windows, 'faults', () => [])
})

const event = async (name: string) => {
  await vi.waitFor(() => expect(sent.map(([event]) => event)).toContain(name))
  return sent.find(([event]) => event === name)?.[1]
}
const receipt = async () => {
  const { body } = await cloud.awaitRequest('/api/platform/update/report')
  return [body?.status, body?.from_version, body?.to_version, body?.error_message].join(' ')
}

async function download() {
  await checker.check(false)
  checker.setRendererReady()
  expect(checker.startDownload()).toEqual({ success: true })
  expect(checker.startDownload().success).toBe(false)
  const info = await event('update-cold-ready')
  expect(await receipt()).toBe('0 1.5.6 1.6.0 ')
  return String(info?.filePath)
}
const install = (file: string) => checker.applyColdUpdate(file, '1.6.0')
/** What the operation log says of the installation, with its details. */
const traced = () =>
  [log.info, log.error]
    .flatMap((write) => vi.mocked(write).mock.calls)
    .map(([, detail]) => detail as { scene: string })
    .filter(({ scene }) => /^(installer|app)_/.test(scene))

test('a release is fetched, checked and handed to its installer, which gets the folder unquoted', async () => {
  const file = await download()
  expect(checker.startDownload()).toEqual({ success: true, alreadyDownloaded: true })
  // Here no program could be replaced.
  addCommandFault(pc.windows, { command: 'installer', hang: true })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const started = install(file)
  expect(await install(file)).toMatchObject({ success: false })
  const commands = path.join(pc.log, 'commands.jsonl')
  const line = JSON.stringify(`"${file}" /update /S /updated /D=${pc.program}`)
  while (!fs.existsSync(commands) || !fs.readFileSync(commands, 'utf8').includes(line))
    await nextTurn()
  expect([queue.hasEnded, queue.pauseQueue.mock.calls.length]).toEqual([true, 1])
  // It ends whatever prints, and from now on nobody may count on that.
  expect(queue._handOvers.stop).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(2499)
  expect(shellState.isUpdating).toBe(false)
  vi.advanceTimersByTime(1)
  expect(await started).toEqual({ success: true })
  expect(shellState.isUpdating).toBe(true)
  const pid = expect.any(Number)
  const common = { currentVersion: '1.5.6', pid, installDir: pc.program }
  expect(traced()).toEqual([
    { scene: 'installer_spawned', ...common, exePath: file },
    { scene: 'app_quit_for_install', ...common },
  ])
  expect([disk.has('update-pending-report'), disk.has('update-mark')]).toEqual([true, false])
  vi.advanceTimersByTime(1000)
  expect(exit).toHaveBeenCalledWith(0)
  expect(goOn).not.toHaveBeenCalled()
})

const gaveUp = '安装程序启动后立即退出（退出码 5），安装未开始'
test.each<[how: string, fault: object, error: string, trace: object]>([
  ['gives up', { exitCode: 5 }, gaveUp, { scene: 'installer_exit_early', code: 5, signal: null }],
  ['is forbidden', { startError: 'EPERM' }, 'spawn EPERM', { scene: 'installer_error' }],
])(
  'an installer that %s at once leaves the program running and the release installable',
  async (_how, fault, error, trace) => {
    const file = await download()
    addCommandFault(pc.windows, { command: 'installer', times: 1, ...fault })
    expect(await install(file)).toEqual({ success: false, error })
    expect(await receipt()).toBe(`2 1.5.6 1.6.0 ${error}`)
    expect(traced().at(-1)).toMatchObject(trace)
    expect([queue.hasEnded, queue.resumeQueue.mock.calls.length]).toEqual([false, 1])
    expect(goOn).toHaveBeenCalledOnce()
    expect([disk.has('update-pending-report'), disk.has('update-mark')]).toEqual([false, true])
    expect([checker.getState(), checker.getColdUpdateInfo()?.filePath]).toEqual([
      'ready-to-apply',
      file,
    ])
    // Whether the installer is still there, the next start sees for itself.
    expect(checker.getUpdateMark()).not.toHaveProperty('filePath')
  },
)

test.each([
  ['altered', 'another program', '安装包校验失败，请重新下载'],
  ['empty', '', '安装包不存在或为空'],
])(
  'an installer that was %s is never run, and can be fetched anew',
  async (_how, content, error) => {
    const file = await download()
    fs.writeFileSync(file, content)
    expect(await install(file)).toEqual({ success: false, error })
    expect([fs.existsSync(file), checker.getState()]).toEqual([false, 'ready'])
    expect(checker.startDownload()).toEqual({ success: true })
    await vi.waitFor(() => expect(checker.getColdUpdateInfo()?.filePath).toBe(file))
    expect(await receipt()).toBe('0 1.5.6 1.6.0 ')
  },
)

test.each([
  ['1.7.0', (file: string) => file, '安装目标与已确认更新清单不一致'],
  ['1.6.0', () => '/other.exe', '安装路径与已确认更新包不一致'],
])('a request for another release or file is refused: %s', async (version, fileOf, error) => {
  const file = await download()
  expect(await checker.applyColdUpdate(fileOf(file), version)).toEqual({ success: false, error })
  expect(queue.pauseQueue).not.toHaveBeenCalled()
})

test('a wrong package is fetched twice, reported once and can be tried again', async () => {
  cloud.offerRelease({ size: 2000, checksum: 'wrong' })
  await checker.check(false)
  checker.setRendererReady()
  checker.startDownload()
  const error = '安装包校验失败，已重试2次'
  expect(await event('update-download-failed')).toMatchObject({ error })
  expect([await receipt(), await receipt()]).toEqual(['0 1.5.6 1.6.0 ', `2 1.5.6 1.6.0 ${error}`])
  expect([checker.getState(), disk.installers()]).toEqual(['failed', []])
  expect(checker.retryDownload()).toEqual({ success: true })
  expect([await receipt(), await receipt()]).toHaveLength(2)
})

test('a development run only plays the installation', async () => {
  const file = await download()
  Object.assign(app, { isPackaged: false })
  expect(await install(file)).toEqual({ success: true })
  expect([await receipt(), checker.getState()]).toEqual(['1 1.5.6 1.6.0 ', 'completed'])
  expect([fs.existsSync(file), exit.mock.calls.length]).toEqual([false, 0])
})

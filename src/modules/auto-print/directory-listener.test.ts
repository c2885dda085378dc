import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { getLocalLogger } from '../base/local-logger'
import { silence } from '../test-tools/silence'
import { getUnifiedQueueManager, PRINT_RETENTION_MS } from '../unified-queue-manager'
import { DirectoryListener } from './directory-listener'
import { getDefaultDownloadDir, getOrCreateDefaultDownloadDir } from './download-dir'
import { noteMade } from './made-in-this-run'

const NOW = Date.parse('2026-03-01T08:00:00.000Z')
const settingsFile = path.join(app.getPath('userData'), 'config.json')

let cleaner: DirectoryListener
beforeEach(() => {
  silence()
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] })
  cleaner = new DirectoryListener()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  fs.rmSync(getDefaultDownloadDir(), { recursive: true, force: true })
  fs.rmSync(settingsFile, { force: true })
})

/** A task folder whose last change lies so many milliseconds back. */
function leave(folder: string, name: string, age: number) {
  const taskFolder = path.join(folder, name)
  fs.mkdirSync(taskFolder, { recursive: true })
  fs.writeFileSync(path.join(taskFolder, 'new.pdf'), 'print')
  const time = new Date(NOW - age)
  fs.utimesSync(taskFolder, time, time)
}

const ids = (entries: readonly { id: string }[]) => entries.map((entry) => entry.id)
const messages = (level: 'warn' | 'error') =>
  vi
    .mocked(getLocalLogger()[level])
    .mock.calls.map(([action, details]) => [action, details?.message])

describe('files', () => {
  test('a task folder goes when it is more than 24 hours old', async () => {
    const folder = getOrCreateDefaultDownloadDir()
    leave(folder, 'day-old', PRINT_RETENTION_MS)
    leave(folder, 'older', PRINT_RETENTION_MS + 1)
    const second = path.join(app.getPath('temp'), 'prints')
    leave(second, 'older', PRINT_RETENTION_MS + 1)
    cleaner.updateDirectories(second, folder)
    await cleaner.cleanupOldFiles()
    expect([fs.readdirSync(folder), fs.readdirSync(second)]).toEqual([['day-old'], []])
    expect([messages('warn'), messages('error')]).toEqual([[], []])
  })

  test('a clock that is set right takes no order its files, and keeps no others for years', async () => {
    const folder = getOrCreateDefaultDownloadDir()
    const print_url = path.join(folder, 'waiting', 'new.pdf')
    getUnifiedQueueManager().syncQueueData([{ id: 'a', items: [{ print_url }] }])
    noteMade(path.join(folder, 'taken in'))
    const twoDays = 2 * PRINT_RETENTION_MS
    // The battery was empty: what has come today seems two days old, or to come in two days.
    for (const age of [twoDays, -twoDays]) {
      for (const name of ['waiting', 'taken in', 'left']) leave(folder, name, age)
      await cleaner.cleanupOldFiles()
      expect(fs.readdirSync(folder).sort()).toEqual(['taken in', 'waiting'])
    }
    // Days later on whatever clock.
    getUnifiedQueueManager().syncQueueData([])
    const { now } = performance
    vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + 2 * twoDays)
    await cleaner.cleanupOldFiles()
    expect(fs.readdirSync(folder)).toEqual([])
  })

  test.each(['processed-pdfs', 'merged-prints', 'photo-print-pdfs'])(
    'what a broken-off print left in %s goes, too',
    async (name) => {
      const folder = path.join(os.tmpdir(), name)
      leave(folder, 'left', PRINT_RETENTION_MS + 1)
      leave(folder, 'in print', 0)
      await cleaner.cleanupOldFiles()
      expect(fs.readdirSync(folder)).toEqual(['in print'])
      fs.rmSync(folder, { recursive: true })
    },
  )

  test.each([
    ['the documents', () => app.getPath('documents')],
    ['a link to them', linkToDocuments],
    ['the root', () => path.parse(app.getPath('home')).root],
    [
      'a folder in the installation',
      () => path.join(path.dirname(app.getPath('exe')), 'resources'),
    ],
    ['a relative path', () => 'src'],
  ])('%s stay untouched, with one warning a run', async (_, folderOf) => {
    const folder = folderOf()
    leave(app.getPath('documents'), 'letters', 10 * PRINT_RETENTION_MS)
    const deleted = vi.spyOn(fs.promises, 'rm').mockResolvedValue()
    cleaner.updateDirectories(folder, folder)
    await cleaner.cleanupOldFiles()
    await cleaner.cleanupOldFiles()
    expect(deleted).not.toHaveBeenCalled()
    expect(messages('warn')).toEqual([['dir_cleanup_warn', expect.stringContaining(folder)]])
  })

  function linkToDocuments() {
    const link = path.join(app.getPath('temp'), 'link')
    fs.symlinkSync(app.getPath('documents'), link)
    return link
  }

  test('a folder that is exchanged for a link while it is cleaned takes nothing along', async () => {
    const folder = path.join(app.getPath('temp'), 'prints')
    for (const place of [folder, app.getPath('documents')])
      leave(place, 'letters', 2 * PRINT_RETENTION_MS)
    const { readdir } = fs.promises
    vi.spyOn(fs.promises, 'readdir').mockImplementationOnce((async () => {
      const names = await readdir(folder)
      fs.renameSync(folder, `${folder}-before`)
      fs.symlinkSync(app.getPath('documents'), folder)
      return names
    }) as never)
    cleaner.updateDirectories(folder)
    await cleaner.cleanupOldFiles()
    expect(fs.readdirSync(app.getPath('documents'))).toContain('letters')
    fs.rmSync(folder)
  })

  test('a configured folder that cannot be read does not keep the others from being cleaned', async () => {
    const noFolder = path.join(app.getPath('temp'), 'file')
    fs.writeFileSync(noFolder, '')
    const folder = getOrCreateDefaultDownloadDir()
    leave(folder, 'older', 2 * PRINT_RETENTION_MS)
    cleaner.updateDirectories(noFolder)
    await cleaner.cleanupOldFiles()
    expect([fs.readdirSync(folder), messages('error').length]).toEqual([[], 1])
  })

  test('one entry that cannot be deleted does not stop the rest', async () => {
    const folder = getOrCreateDefaultDownloadDir()
    for (const name of ['a', 'b']) leave(folder, name, 2 * PRINT_RETENTION_MS)
    vi.spyOn(fs.promises, 'rm').mockRejectedValueOnce(new Error('EBUSY'))
    await cleaner.cleanupOldFiles()
    expect(fs.readdirSync(folder)).toEqual(['a'])
    const text = `[DirectoryListener] 删除过期项失败 ${path.join(folder, 'a')}: EBUSY`
    expect(messages('error')).toEqual([['dir_cleanup_error', text]])
  })

  test('tasks and records that name an expired file go with it and leave a trace', async () => {
    const folder = getOrCreateDefaultDownloadDir()
    leave(folder, 'gone', 2 * PRINT_RETENTION_MS)
    const store = getUnifiedQueueManager()
    const filePath = path.join(folder, 'gone', 'new.pdf')
    store.syncQueueData([
      { id: 'a' },
      { id: 'b', filePath },
      { id: 'c', file_name: 'gone' },
    ] as never)
    store.syncRecordsData({ partial: [{ id: 'r', filePath }, { id: 's' }] as never })
    vi.spyOn(Math, 'random').mockReturnValue(0.09)
    await cleaner.cleanupOldFiles()
    expect([ids(store.queue), ids(store.getRecords().partial)]).toEqual([['a'], ['s']])
    const trace = path.join(app.getPath('userData'), 'logs/file-cleanup-2026-03-01.jsonl')
    expect(JSON.parse(fs.readFileSync(trace, 'utf8'))).toEqual({
      cleanupTime: new Date(NOW).toISOString(),
      filePath: path.join(folder, 'gone'),
      fileType: 'directory',
      removedTaskCount: 2,
      removedRecordCount: 1,
      result: 'success',
    })
  })
})

test('records of completed orders go after a day, finished leftovers in the queue with them', async () => {
  const createdAt = new Date(NOW - PRINT_RETENTION_MS - 1).toISOString()
  const old = (id: string) => ({ id, createdAt })
  const store = getUnifiedQueueManager()
  store.syncRecordsData({
    success: [old('a'), old('b'), { id: 'archived' }, { id: 'odd', time: 'noon' }],
    partial: [old('p')],
    failed: [{ id: 'fresh', createdAt: new Date(NOW - PRINT_RETENTION_MS).toISOString() }],
  } as never)
  store.syncQueueData([
    { id: 'a', status: 'completed' },
    { id: 'b', status: 'received' },
  ])
  await cleaner.cleanupOldRecords()
  const { success, partial, failed } = store.getRecords()
  expect([success, partial, failed].map(ids)).toEqual([['archived'], ['p'], ['fresh']])
  expect(ids(store.queue)).toEqual(['b'])
})

describe('settings', () => {
  const write = (text: string) => fs.writeFileSync(settingsFile, text)
  const folders = () => [cleaner.monitorDirectory, cleaner.downloadDirectory]

  test('the folders are read by their present and older names, and kept beside other settings', async () => {
    write('{"monitorDirectory":"","auto_print_dir":"/m","downloadDirectory":"/d","other":1}')
    await cleaner.initialize()
    expect(folders()).toEqual(['/m', '/d'])
    const pass = vi.spyOn(cleaner, 'cleanupOldFiles').mockResolvedValue()
    cleaner.updateConfig({ monitorDir: '/new' })
    expect(folders()).toEqual(['/new', '/d'])
    expect(JSON.parse(fs.readFileSync(settingsFile, 'utf8'))).toEqual({
      monitorDirectory: '',
      auto_print_dir: '/new',
      downloadDirectory: '/d',
      temp_download_dir: '/d',
      other: 1,
    })
    expect(pass).toHaveBeenCalledTimes(1)
    cleaner.stop()
  })

  test('a folder that is no text is none', async () => {
    write('{"monitorDirectory":{"a":1},"auto_print_dir":"/m","downloadDirectory":5}')
    await cleaner.initialize()
    cleaner.updateDirectories({} as string, 7 as unknown as string)
    expect(folders()).toEqual(['/m', ''])
    cleaner.stop()
  })

  test('a damaged settings file is reported and left alone', async () => {
    write('{"auto')
    cleaner.updateDirectories('/m', '/d')
    await cleaner.initialize()
    vi.spyOn(cleaner, 'cleanupOldFiles').mockResolvedValue()
    cleaner.updateConfig()
    expect(folders()).toEqual(['/m', '/d'])
    expect(fs.readFileSync(settingsFile, 'utf8')).toBe('{"auto')
    expect(messages('error')).toEqual([
      ['dir_cleanup_error', expect.stringContaining('获取目录配置失败: ')],
      ['dir_cleanup_error', expect.stringContaining('持久化配置失败: ')],
    ])
    cleaner.stop()
  })

  test('both passes run soon after the start and then every hour until the stop', async () => {
    vi.useFakeTimers()
    const files = vi.spyOn(cleaner, 'cleanupOldFiles').mockResolvedValue()
    const records = vi.spyOn(cleaner, 'cleanupOldRecords').mockResolvedValue()
    const calls = () => [files.mock.calls.length, records.mock.calls.length]
    await cleaner.initialize()
    vi.advanceTimersByTime(30_000)
    expect(calls()).toEqual([1, 0])
    vi.advanceTimersByTime(60 * 60_000)
    expect(calls()).toEqual([2, 2])
    await cleaner.restart()
    cleaner.stop()
    vi.advanceTimersByTime(3 * 60 * 60_000)
    expect(calls()).toEqual([3, 3])
  })
})

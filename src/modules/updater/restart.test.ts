/*
 * Checks what a checker makes of the files an earlier run has left: the noted release, the
 * rollback checkpoint and the installers in the download folder. A test writes them through disk,
 * lets a checker of version 1.5.6 read them, and compares the events sent, the release on offer
 * and the files that remain. The files have to be in place before start is called, because it
 * reads them in one pass.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LocalLogger } from '../base/local-logger'
import { silence } from '../test-tools/silence'
import { disk, newChecker } from './test-tools'

const nowhere = { url: 'http://127.0.0.1:1' }
const mark = {
  version: '1.6.0',
  channel: 'production',
  packages: { cold: { url: 'http://127.0.0.1:1/setup.exe', fromVersions: ['*'] } },
  more: { than: 'is read' },
  markedAt: '2027-01-01T00:00:00.000Z',
}

let log: LocalLogger
beforeEach(() => {
  log = silence()
  disk.clear()
  // A start arms a first check after 5 seconds and an interval. On the fake clock, which no test
  // here moves, neither comes due.
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a noted release is offered again', async () => {
  disk.write('update-mark', mark)
  const { checker, sent } = newChecker(nowhere)
  // Offers are held back until the page listens; without this call there would be nothing in sent
  // to compare.
  checker.setRendererReady()
  await checker.start()
  expect(sent).toEqual([['update-mark-shown', mark]])
  expect(checker.getManifest()).toEqual(mark)
  expect(checker.selectedPackage).toMatchObject({ url: mark.packages.cold.url })
  // Without an installer on disk _takeRelease sets the manifest and the package but leaves the
  // state alone.
  expect(checker).toMatchObject({ state: 'idle', coldUpdateInfo: null })
})

test('a noted release whose installer waits can be installed at once', async () => {
  disk.write('update-mark', mark)
  const { checker, sent } = newChecker(nowhere)
  // The name has to come from the checker, since the installer is looked up by the version of the
  // release.
  const filePath = disk.putInstaller(checker._getExeFileName('1.6.0'))
  checker.setRendererReady()
  await checker.start()
  // The first event comes from _restoreOffer. The second comes from the check that start begins at
  // once when an installer waits; it runs up to its first await before start returns, so no clock
  // has to move.
  expect(sent).toEqual([
    ['update-mark-shown', { ...mark, filePath }],
    ['update-cold-ready', { ...mark, filePath, fromVersion: '1.5.6' }],
  ])
  expect(checker.getState()).toBe('ready-to-apply')
  const restored = { scene: 'restore_ready', currentVersion: '1.5.6', targetVersion: '1.6.0' }
  expect(log.info).toHaveBeenCalledWith('update_flow', { ...restored, filePath })
})

// In the last row the checkpoint names 1.5.7 while 1.5.6 is running: the program is older than
// before the installation, so the noted 1.6.0 is dropped as well.
test.each<[string, unknown, unknown]>([
  ['the running version', { ...mark, version: '1.5.6' }, undefined],
  ['another channel', { ...mark, channel: 'test' }, undefined],
  ['nobody knows what', '{"version":"1.6', undefined],
  ['a version that was taken back', mark, { version: '1.5.7' }],
])('a note of %s is dropped', async (_, noted, checkpoint) => {
  disk.write('update-mark', noted)
  if (checkpoint) disk.write('update-rollback', checkpoint)
  const { checker, sent } = newChecker(nowhere)
  checker.setRendererReady()
  await checker.start()
  expect(sent).toEqual([])
  expect(checker.getManifest()).toBe(null)
  expect([disk.has('update-mark'), disk.has('update-rollback')]).toEqual([false, false])
})

test.each<[string, unknown]>([
  ['an older version', { version: '1.5.5' }],
  ['a version that does not parse', { version: 'dev' }],
  ['no record', 'null'],
  ['no JSON', 'nothing'],
])('a checkpoint with %s is deleted without a further effect', async (_, checkpoint) => {
  disk.write('update-mark', mark)
  disk.write('update-rollback', checkpoint)
  const { checker } = newChecker(nowhere)
  await checker.start()
  expect(disk.has('update-rollback')).toBe(false)
  expect(checker.getManifest()).toEqual(mark)
})

test('what was noted before an installation is found by the next start', async () => {
  // The checkpoint is written by a checker of 1.5.7 itself, so that writer and reader are tested
  // against each other.
  newChecker(nowhere, { currentVersion: '1.5.7' }).checker._saveRollbackPoint()
  disk.write('update-mark', mark)
  const { checker } = newChecker(nowhere)
  checker._checkAndRollback()
  expect(disk.has('update-mark')).toBe(false)
})

test('only installers of versions to come are kept', async () => {
  const { checker } = newChecker(nowhere)
  const nameOf = (version: string) => checker._getExeFileName(version)
  // 1.5.10 is later than 1.5.6 by number, though it would sort before it as text. SETUP.EXE names
  // no version and is left alone.
  const kept = [nameOf('1.6.0'), nameOf('1.5.10'), 'SETUP.EXE'].sort()
  for (const name of [...kept, nameOf('1.5.6'), nameOf('1.5.5-rc.1')]) disk.putInstaller(name)
  await checker.start()
  expect(disk.installers()).toEqual(kept)

  disk.putInstaller('half.tmp')
  disk.putInstaller('half.download')
  // Merely asking for the download folder removes partial files.
  checker._getDownloadDir()
  expect(disk.installers()).toEqual(kept)
})

test('a downloaded installer is judged with its release before each use', () => {
  const { checker } = newChecker(nowhere)
  const waiting = { version: '1.6.0', filePath: 'C:\\setup.exe', fromVersion: '1.5.6' }
  checker.coldUpdateInfo = waiting
  expect(checker._validateCachedState()).toBe(true)
  expect(checker.coldUpdateInfo).toEqual({ ...waiting, updateType: 'cold', channel: 'production' })

  // With a note on disk the waiting installer is completed from the note; above, without one, only
  // the type and the channel were added.
  checker.coldUpdateInfo = waiting
  disk.write('update-mark', mark)
  expect(checker._validateCachedState()).toBe(true)
  // A release that lists its packages stays as it is: another type would lead to another package.
  expect(checker.coldUpdateInfo).toEqual({ ...mark, ...waiting })

  // Once 1.6.0 is running its own release is no longer an update, and asking for the manifest is
  // enough to drop the offer and its note.
  checker.currentVersion = '1.6.0'
  expect(checker.getManifest()).toBe(null)
  expect(checker.coldUpdateInfo).toBe(null)
  expect(disk.has('update-mark')).toBe(false)
})

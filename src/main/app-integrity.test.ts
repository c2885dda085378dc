import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../sim/pc'

vi.hoisted(() => vi.stubEnv('SIM_PACKAGED', '1'))

const resourcesPath = path.join(thisPc().program, 'resources')
Object.assign(process, { resourcesPath })
const archive = app.getAppPath()
const backup = path.join(app.getPath('userData'), 'backup')

let integrity: typeof import('./app-integrity')
beforeEach(async () => {
  vi.resetModules()
  integrity = await import('./app-integrity')
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  fs.rmSync(archive, { force: true })
})
afterEach(() => {
  vi.restoreAllMocks()
  fs.rmSync(backup, { recursive: true, force: true })
  fs.rmSync(path.join(resourcesPath, 'app.pack'), { force: true })
})

/** Backups in the order of their time, oldest first. */
function layOutBackups(copies: Record<string, string | null>) {
  for (const [index, [version, text]] of Object.entries(copies).entries()) {
    const folder = path.join(backup, version)
    fs.mkdirSync(folder, { recursive: true })
    if (text) fs.writeFileSync(path.join(folder, 'app.pack'), text)
    fs.utimesSync(folder, index + 1, index + 1)
  }
  fs.writeFileSync(path.join(backup, 'notes.txt'), '')
  fs.symlinkSync('unreadable', path.join(backup, 'unreadable'))
}
const state = () => [integrity.isIntegrityBroken(), integrity.isIntegrityRecovered()]

test('a missing archive is restored, once, from the backup written last', async () => {
  layOutBackups({ '1.5.6': 'old', '1.5.5': 'new', '1.5.7': null })
  integrity.checkAppIntegritySync()
  expect(fs.existsSync(archive)).toBe(false)
  expect(await integrity.recoverAppIntegrityAsync()).toBe(true)
  expect(fs.readFileSync(archive, 'utf8')).toBe('new')
  expect(state()).toEqual([false, true])
  expect(await integrity.recoverAppIntegrityAsync()).toBe(false)
})

test('an archive at any of its places needs no backup', async () => {
  layOutBackups({ '1.5.6': 'old' })
  fs.writeFileSync(path.join(resourcesPath, 'app.pack'), 'there')
  integrity.checkAppIntegritySync()
  expect(await integrity.recoverAppIntegrityAsync()).toBe(false)
  expect(state()).toEqual([false, false])
})

test('without a backup the archive is known to be broken at once', () => {
  integrity.checkAppIntegritySync()
  expect(state()).toEqual([true, false])
})

test('a copy that breaks off leaves nothing that looks like an archive', async () => {
  layOutBackups({ '1.5.6': 'whole' })
  integrity.checkAppIntegritySync()
  vi.spyOn(fs.promises, 'copyFile').mockImplementation(async (_from, to) => {
    fs.writeFileSync(to as string, 'who')
    throw new Error('ENOSPC')
  })
  expect(await integrity.recoverAppIntegrityAsync()).toBe(true)
  expect(state()).toEqual([true, false])
  expect(fs.readdirSync(resourcesPath).filter((name) => name.startsWith('app.'))).toEqual([])
})

test('names the helper programs that are gone', () => {
  expect(integrity.checkInstallFilesSync()).toEqual([])
  const helper = path.join(resourcesPath, 'printer-watch/printer-watch.exe')
  fs.renameSync(helper, `${helper}.quarantined`)
  expect(integrity.checkInstallFilesSync()).toEqual([helper])
  expect(integrity.getMissingInstallFiles()).toEqual([helper])
})

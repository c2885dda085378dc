import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../sim/pc'
import { restoreArchive } from './restore-archive'

const folder = path.join(thisPc().temp, 'installation')
const backups = path.join(folder, 'backup')
const archive = path.join(folder, 'app.asar')

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  vi.spyOn(console, 'warn').mockReturnValue()
  fs.mkdirSync(folder)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  fs.rmSync(folder, { recursive: true })
})

/** Backups in the order of their time, oldest first. */
function layOutBackups(copies: Record<string, string | null>) {
  for (const [index, [version, text]] of Object.entries(copies).entries()) {
    const copy = path.join(backups, version)
    fs.mkdirSync(copy, { recursive: true })
    if (text) fs.writeFileSync(path.join(copy, 'app.pack'), text)
    fs.utimesSync(copy, index + 1, index + 1)
  }
  fs.writeFileSync(path.join(backups, 'notes.txt'), '')
  fs.symlinkSync('unreadable', path.join(backups, 'unreadable'))
}

async function restore() {
  const restored = restoreArchive(archive, backups)
  await vi.runAllTimersAsync()
  return restored
}

test('the backup that was written last takes the place, whatever its version', async () => {
  layOutBackups({ '1.5.6': 'old', '1.5.5': 'new', '1.5.7': null })
  expect(await restore()).toBe(true)
  expect(fs.readFileSync(archive, 'utf8')).toBe('new')
  expect(fs.readdirSync(folder)).toEqual(['app.asar', 'backup'])
})

test('without a backup there is nothing to restore', async () => {
  expect(await restore()).toBe(false)
})

test.each`
  how           | times | restored
  ${'a moment'} | ${3}  | ${true}
  ${'good'}     | ${99} | ${false}
`('a copy that is held for $how leaves nothing half-done', async ({ times, restored }) => {
  layOutBackups({ '1.5.6': 'whole' })
  const rename = fs.renameSync
  let refusals = 0
  vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (refusals++ < times) throw new Error('EBUSY')
    rename(from, to)
  })
  expect(await restore()).toBe(restored)
  expect(fs.readdirSync(folder)).toEqual(restored ? ['app.asar', 'backup'] : ['backup'])
})

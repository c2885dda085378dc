import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import {
  hasUpdateBackupData,
  putBackUpdateData,
  restoreUpdateBackupDataAsync,
} from './update-backup'

const root = path.join(thisPc().profile, 'AppData/Roaming')

/** Lays out data folders, each with one file whose text tells where it came from. */
function layOut(...folders: string[]) {
  for (const name of folders) {
    fs.mkdirSync(path.join(root, name), { recursive: true })
    fs.writeFileSync(path.join(root, name, 'origin'), name)
  }
}
const found = () =>
  Object.fromEntries(
    fs
      .readdirSync(root)
      .map((name) => [name, fs.readFileSync(path.join(root, name, 'origin'), 'utf8')]),
  )

afterEach(() => {
  vi.restoreAllMocks()
  for (const name of fs.readdirSync(root)) fs.rmSync(path.join(root, name), { recursive: true })
})

test('data that the installer left aside comes back, whatever has taken its place', async () => {
  layOut('olvane-tavrik', 'olvane-tavrik.update-backup', '澜舟印坊.update-backup', 'others')
  // left by an earlier restore that could not remove it
  layOut('olvane-tavrik.update-tmp')
  expect(hasUpdateBackupData()).toBe(true)
  await restoreUpdateBackupDataAsync()
  expect(hasUpdateBackupData()).toBe(false)
  expect(found()).toEqual({
    'olvane-tavrik': 'olvane-tavrik.update-backup',
    澜舟印坊: '澜舟印坊.update-backup',
    others: 'others',
  })
})

test.each(['olvane-tavrik', 'olvane-tavrik.update-backup'])(
  'while %s is held open, everything stays for the next start',
  async (held) => {
    vi.spyOn(console, 'warn').mockReturnValue()
    vi.spyOn(console, 'error').mockReturnValue()
    const rename = fs.renameSync
    vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
      if (from === path.join(root, held)) throw new Error('EPERM')
      rename(from, to)
    })
    layOut('olvane-tavrik', 'olvane-tavrik.update-backup')
    await restoreUpdateBackupDataAsync()
    expect(found()).toEqual({
      'olvane-tavrik': 'olvane-tavrik',
      'olvane-tavrik.update-backup': 'olvane-tavrik.update-backup',
    })
  },
)

test('at the start a scanner that looks at the data is waited for', () => {
  const pauses = vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
  const rename = fs.renameSync
  let looks = 0
  vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (++looks % 5) throw Object.assign(new Error('held'), { code: 'EPERM' })
    rename(from, to)
  })
  layOut('olvane-tavrik', 'olvane-tavrik.update-backup')
  putBackUpdateData()
  expect(found()['olvane-tavrik']).toBe('olvane-tavrik.update-backup')
  expect(pauses).toHaveBeenCalledTimes(8)
})

import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  cleanupOrphanDownloadTempFiles,
  ensureDownloadDir,
  getDefaultDownloadDir,
  getOrCreateDefaultDownloadDir,
} from './download-dir'

test('leftovers of interrupted downloads go, a running download stays', () => {
  expect(cleanupOrphanDownloadTempFiles()).toBe(0)
  const folder = getOrCreateDefaultDownloadDir()
  const running = `b.pdf.download-${Date.now()}-abc123`
  fs.mkdirSync(path.join(folder, 'S1_Front'))
  const names = ['a.pdf.download-1700000000000-abc123', 'S1_Front/b.pdf', `S1_Front/${running}`]
  const leftover = 'S1_Front/b.pdf.download-1700000000000-abc123'
  for (const name of [...names, leftover]) fs.writeFileSync(path.join(folder, name), '')
  expect(cleanupOrphanDownloadTempFiles()).toBe(2)
  expect(fs.readdirSync(folder, { recursive: true }).sort()).toEqual([
    'S1_Front',
    'S1_Front/b.pdf',
    `S1_Front/${running}`,
  ])
})

test('a folder that cannot be created is a warning only', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const file = path.join(path.dirname(getDefaultDownloadDir()), 'file')
  fs.writeFileSync(file, '')
  expect(ensureDownloadDir(path.join(file, 'prints'))).toBe(path.join(file, 'prints'))
  expect(warn).toHaveBeenCalledTimes(1)
})

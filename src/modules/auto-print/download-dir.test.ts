/*
 * Runs the cleanup of interrupted downloads and the creation of folders on real files, to pin down
 * which names count as leftovers and which failures stay harmless.
 */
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
  // Only `running` has the full ending of 13 digits and 6 characters, and its time lies after the
  // start of this process; `2024` is too short.
  const orderFiles = ['b.pdf', 'S1_7_report.download-2024.pdf', running].sort()
  const names = [
    'a.pdf.download-1700000000000-abc123',
    ...orderFiles.map((name) => `S1_Front/${name}`),
  ]
  const leftover = 'S1_Front/b.pdf.download-1700000000000-abc123'
  for (const name of [...names, leftover]) fs.writeFileSync(path.join(folder, name), '')
  // One goes from the top, where the name alone decides, and one from the order's folder, because
  // its time lies before this run.
  expect(cleanupOrphanDownloadTempFiles()).toBe(2)
  expect(fs.readdirSync(folder)).toEqual(['S1_Front'])
  expect(fs.readdirSync(path.join(folder, 'S1_Front')).sort()).toEqual(orderFiles)
})

test('a folder that cannot be created is a warning only', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const file = path.join(path.dirname(getDefaultDownloadDir()), 'file')
  fs.writeFileSync(file, '')
  // No folder can be made below a plain file, yet the path comes back.
  expect(ensureDownloadDir(path.join(file, 'prints'))).toBe(path.join(file, 'prints'))
  expect(warn).toHaveBeenCalledTimes(1)
})

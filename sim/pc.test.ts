import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createPc } from './pc'

test('what a killed process left goes with the next PC, but for that of another user', () => {
  const { pid } = spawnSync('true')
  const left = path.join(os.tmpdir(), `shop pc-${pid}-left`)
  fs.mkdirSync(path.join(left, 'windows'), { recursive: true })
  const us = fs.statSync(left).uid
  const user = vi.spyOn(process as { getuid: () => number }, 'getuid').mockReturnValue(us + 1)
  createPc()
  expect(fs.existsSync(left)).toBe(true)
  user.mockRestore()
  createPc()
  expect(fs.existsSync(left)).toBe(false)
})

import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { PdfWorkerReply } from '../protocol'
import { TOO_MUCH } from '../thread-limits'
import { shareOut } from './threads'

/** Its thread has no room for a second file, and for a huge one never. */
const PROGRAM = `
  const { parentPort } = require('node:worker_threads')
  let files = 0
  parentPort.on('message', ({ id, isHuge }) => {
    const held = []
    while (files || isHuge) held.push(Array(1e5).fill(id))
    files++
    parentPort.postMessage({ id, ok: true })
  })`

test('what a thread has kept of earlier files makes no file too large', async () => {
  // Otherwise no thread would be used again.
  vi.spyOn(process.memoryUsage, 'rss').mockReturnValue(0)
  const program = path.join(os.tmpdir(), 'forgetful.cjs')
  fs.writeFileSync(program, PROGRAM)
  let ask = (_: object) => {}
  let hear = (_: unknown) => {}
  shareOut({ onMessage: (handler) => (ask = handler), post: (reply) => hear(reply) }, program)
  const answerTo = (request: object) =>
    new Promise<PdfWorkerReply>((resolve) => {
      hear = resolve as typeof hear
      ask(request)
    })
  for (const id of [1, 2, 3]) expect(await answerTo({ id })).toEqual({ id, ok: true })
  expect(await answerTo({ id: 4, isHuge: true })).toEqual({ id: 4, ok: false, error: TOO_MUCH })
})

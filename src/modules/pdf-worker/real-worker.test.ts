import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeFile } from '../../../sim/cloud/order-files/kinds'
import { silence } from '../test-tools/silence'
import { checkInThread } from './check-in-thread'
import { PdfWorkerHost } from './host'

vi.mock('./worker-program', async () => {
  const { buildWorkerProgram } = await import('./test-worker-program')
  return { WORKER_PROGRAM: buildWorkerProgram() }
})

const file = path.join(os.tmpdir(), 'document.pdf')
const half = path.join(os.tmpdir(), 'half.pdf')
const host = new PdfWorkerHost()
beforeAll(async () => {
  fs.writeFileSync(file, await makeFile('document'))
  fs.writeFileSync(half, await makeFile('half'))
})
afterAll(() => host.dispose())

const whole = { ok: true, pageCount: 2 }

test('a worker killed from outside is replaced for the next request', async () => {
  silence()
  expect(await host.validatePdf(file)).toEqual(whole)
  host._child?.kill('SIGKILL')
  // Nobody has heard of its end yet.
  await expect(host.validatePdf(file)).rejects.toThrow('pdf worker 退出（code=null）')
  expect(await host.validatePdf(file)).toEqual(whole)
})

test('a worker that has nothing to do holds little memory, however large the last files were', async () => {
  const huge = path.join(os.tmpdir(), 'huge.pdf')
  fs.writeFileSync(huge, await makeFile('huge'))
  await Promise.all([1, 2, 3].map(() => host.validatePdf(huge)))
  const status = () => fs.readFileSync(`/proc/${host._child?.pid}/status`, 'utf8')
  const megabytes = () => Number(/^VmRSS:\s*(\d+) kB$/m.exec(status())?.[1]) / 1024
  await vi.waitFor(() => expect(megabytes()).toBeLessThan(275))
})

test('without any worker a thread of this process looks into the file', async () => {
  expect(await checkInThread(file)).toEqual(whole)
  expect(await checkInThread(half)).toEqual({
    ...{ ok: false, errorCode: 'file_corrupted' },
    error: '文件不完整',
  })
})

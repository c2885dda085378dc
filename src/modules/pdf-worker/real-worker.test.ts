import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeFile } from '../../../sim/cloud/order-files/kinds'
import { silence } from '../test-tools/silence'
import { PdfWorkerHost } from './host'
import { askPdfWorker } from './second-try'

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

test('without any worker a thread of this process does the work', async () => {
  silence()
  const start = vi.spyOn(PdfWorkerHost.prototype, '_ensureStarted').mockReturnValue(false)
  const told = vi.fn()
  expect(await askPdfWorker((worker) => worker.validatePdf(file), told)).toEqual(whole)
  expect(told).toHaveBeenCalledOnce()
  expect(await askPdfWorker((worker) => worker.validatePdf(half))).toEqual({
    ...{ ok: false, errorCode: 'file_corrupted' },
    error: '文件不完整',
  })
  const second = path.join(os.tmpdir(), 'second-page.pdf')
  expect(await askPdfWorker((worker) => worker.processPdf(file, second, '2', '0', 'A4', 1))).toBe(1)
  expect(await askPdfWorker((worker) => worker.validatePdf(second))).toMatchObject({ pageCount: 1 })
  start.mockRestore()
})

import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { startNodeProcess } from '../modules/base/node-process'
import { buildProgram } from '../modules/test-tools/build-program'
import { silence } from '../modules/test-tools/silence'
import { askThrough } from './lasting-service'
import type { PrintService } from './questions'

vi.mock('../modules/base/node-process', { spy: true })

const MINUTE = 60_000
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'printers-'))
const hung = Array.from({ length: 12 }, (_, index) => path.join(folder, `${index}`))
const answer = (name = '') => fs.promises.writeFile(name, '')
const own = { isPaused: async () => true } as Partial<PrintService> as PrintService
let program: string

beforeAll(() => {
  silence()
  program = buildProgram(path.join(import.meta.dirname, 'test-answering-process.ts'))
  execFileSync('mkfifo', hung)
})
afterEach(() => {
  vi.useRealTimers()
  for (const { value } of vi.mocked(startNodeProcess).mock.results) value?.kill('SIGKILL')
  vi.mocked(startNodeProcess).mockClear()
})
afterAll(() => fs.rmSync(folder, { recursive: true }))

test('a print service that hangs over some printers answers about the others', async () => {
  const service = askThrough(program, own)
  const late = Promise.all(hung.map((name) => service.listActiveJobs(name)))
  const [job] = await service.listActiveJobs('healthy')
  expect(job?.Document).toBe('healthy')
  expect(await service.isPaused('paused')).toBe(true)
  expect(await service.serviceProcess()).toBeGreaterThan(0)
  await expect(service.listActiveJobs('unknown')).rejects.toThrow('cannot open it')
  const arrivals = await service.watchArrivals('healthy')
  await service.listActiveJobs('healthy')
  expect(arrivals.hasCome()).toBe(true)
  // It is told once more while the watch is closed: months of that must leave nothing behind.
  const last = service.listActiveJobs('healthy')
  await Promise.resolve()
  void arrivals.close()
  await last
  await service.isPaused('healthy')
  expect(arrivals.hasCome()).toBe(false)
  // Only four threads read the files of this process.
  await fs.promises.readFile(program)
  for (const name of hung) await answer(name)
  expect(await late).toHaveLength(hung.length)
})

test('a question that never ends costs only itself', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const service = askThrough(program, own)
  const [job] = await service.listActiveJobs('healthy')
  const end = once(vi.mocked(startNodeProcess).mock.results[0]?.value, 'exit')
  const first = service.listActiveJobs(hung[0] ?? '').catch(({ message }: Error) => message)
  await vi.advanceTimersByTimeAsync(MINUTE)
  const second = service.listActiveJobs(hung[1] ?? '')
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(await first).toBe('the print service does not answer')
  await end
  // Somebody has started the print service anew.
  await answer(hung[1])
  const [anew] = await second
  expect(anew?.JobId).not.toBe(job?.JobId)
})

test('a question over which its process crashes fails, and the next one has another process', async () => {
  const service = askThrough(program, own)
  const arrivals = await service.watchArrivals('quiet')
  expect(arrivals.hasCome()).toBe(false)
  await expect(service.listActiveJobs('crashes')).rejects.toThrow()
  // What nobody has watched may have come.
  expect(arrivals.hasCome()).toBe(true)
  expect(await service.listActiveJobs('healthy')).toHaveLength(1)
})

test('where no process can be started this one asks', async () => {
  expect(await askThrough('missing.cjs', own).isPaused('any')).toBe(true)
})

// A virus scanner holds it.
test('so it does where the process never gets ready, until a later one does', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const held = path.join(folder, 'held.cjs')
  fs.writeFileSync(held, 'setInterval(() => {}, 1000)')
  const service = askThrough(held, own)
  const answer = service.isPaused('any')
  const end = once(vi.mocked(startNodeProcess).mock.results[0]?.value, 'exit')
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(await answer).toBe(true)
  await end
  fs.copyFileSync(program, held)
  await vi.advanceTimersToNextTimerAsync()
  vi.useRealTimers()
  await expect.poll(() => service.isPaused('any')).toBe(false)
})

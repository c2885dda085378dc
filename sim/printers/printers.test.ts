import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import readline from 'node:readline'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { makeFile } from '../cloud/order-files/kinds'
import { thisPc } from '../pc'
import { changeWindowsState } from '../windows/state'
import { changePrinter, installPrinter, paperOf, printerNow, printOut, VIEWER } from '.'
import type { InstalledPrinter } from './fresh'
import { printFile } from './print-system.cjs'
import { testPages } from './test-page'
import * as windows from './windows-view.cjs'

const pc = thisPc()
const COLOUR = '彩色激光 (二楼)'
const file = path.join(pc.temp, '订单 12.pdf')

beforeAll(async () => fs.writeFileSync(file, await testPages(6)))

/** A queue of its own for each test, with a printer that is as the test wants it. */
let installed = 0
function install(differences: Partial<InstalledPrinter> = {}) {
  const name = `Printer ${++installed}`
  const printer = { driver: name, port: 'USB009', spoolMs: 0, pageMs: 1000, ...differences }
  return installPrinter(pc, { name, ...printer }).name
}
const print = (name: string, settings = '') =>
  printFile(['-print-to', name, '-silent', '-print-settings', settings, file])
const jobs = (name: string) => printerNow(pc, name).jobs

afterEach(() => void vi.useRealTimers())

test('a PDF goes through the printing tool, all three job lists and the printer', async () => {
  changePrinter(pc, COLOUR, { state: 'out of paper' })
  const helper = spawn(path.join(pc.program, 'resources/printer-watch/printer-watch.exe'))
  const reports = readline.createInterface({ input: helper.stdout })[Symbol.asyncIterator]()
  await printOut(pc, COLOUR, file, 'noscale,2x,color,duplex,paper=a3,5-4,1')

  const { listActiveJobs } = createRequire(import.meta.url)('/native/printer-jobs-win32-x64.cjs')
  expect(await listActiveJobs(COLOUR)).toMatchObject([{ Id: 1, TotalPages: 3, PagesPrinted: 1 }])
  expect(windows.printJobs(COLOUR)).toMatchObject([{ Id: 1, DocumentName: file }])
  helper.stdin.write(`${JSON.stringify({ cmd: 'watch', printers: [COLOUR] })}\n`)
  expect(JSON.parse((await reports.next()).value)).toEqual({ type: 'ready' })
  expect(JSON.parse((await reports.next()).value).printer).toMatchObject({ name: COLOUR, jobs: 1 })
  helper.stdin.end()
  await once(helper, 'close')

  changePrinter(pc, COLOUR, { state: 'ready', pageMs: 10 })
  const [paper] = await paperOf(pc, COLOUR)
  expect(paper).toMatchObject({
    ...{ pageNumbers: [5, 4, 1], pagesOut: 3, copies: 2 },
    ...{ colour: 'color', sides: 'duplex', scale: 'noscale', paper: 'A3' },
  })
  expect(fs.readFileSync(paper?.file ?? '')).toEqual(fs.readFileSync(file))
  expect(jobs(COLOUR)).toEqual([])
})

/** What each layer says, in the words of its own fields. */
function said(name: string) {
  const {
    WorkOffline,
    DetectedErrorState: error,
    PrinterStatus: status,
  } = printerNow(pc, name).windowsSays
  const device = windows.pnpDevices().find((one) => one.Class === 'Printer' && one.Name === name)
  const flags = [WorkOffline && 'offline', error && `error ${error}`, device?.Problem && 'phantom']
  return [`status ${status}`, ...flags.filter(Boolean)].join(', ')
}

test.each<[state: string, printer: Partial<InstalledPrinter>, soon: string, later: string]>([
  ['jam', {}, 'status 3', 'status 1, error 8'],
  ['low toner', {}, 'status 3', 'status 3, error 5'],
  ['jam', { delays: { fault: null } }, 'status 3', 'status 3'],
  ['jam', { tellsWhenIdle: false }, 'status 3', 'status 3'],
  ['switched off', {}, 'status 3, phantom', 'status 3, offline, phantom'],
  ['switched off', { port: 'IP_10.0.0.5' }, 'status 3', 'status 3'],
  [
    'switched off',
    { port: 'IP_10.0.0.5', delays: { gone: 3000 } },
    'status 3',
    'status 7, error 9',
  ],
  ['removed', {}, 'status 3, phantom', 'status 3, phantom'],
  ['removed', { driver: 'Laser' }, 'status 3', 'status 3'],
  ['set offline', {}, 'status 3, offline', 'status 3, offline'],
])('Windows notices in its own time: %s %j', (state, printer, soon, later) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const name = install(printer)
  changePrinter(pc, name, { state: state as InstalledPrinter['state'] })
  expect(said(name)).toBe('status 3')
  vi.advanceTimersByTime(1500)
  expect(said(name)).toBe(soon)
  vi.advanceTimersByTime(8500)
  expect(said(name)).toBe(later)
  changePrinter(pc, name, { state: 'ready' })
  vi.advanceTimersByTime(5000)
  expect(said(name)).toBe('status 3')
})

test('jobs print one after the other, wait for a printer that cannot, and can be deleted', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const name = install({ tellsWhenIdle: false })
  for (const pages of ['1-4', '5', '6']) await print(name, pages)
  vi.advanceTimersByTime(2500)
  expect(jobs(name).map((job) => [job.JobStatus, job.PagesPrinted])).toEqual([
    ['Printing', 3],
    ['Normal', 0],
    ['Normal', 0],
  ])
  changePrinter(pc, name, { state: 'jam' })
  vi.advanceTimersByTime(2000)
  const [first, second, third] = jobs(name)
  expect([first?.JobStatus, first?.PagesPrinted, said(name)]).toEqual([
    'Error, Printing',
    3,
    'status 1, error 8',
  ])

  // Half of the first one is in the printer: it does not let go of it at once.
  for (const job of [first, second]) expect(windows.removePrintJob(name, job?.Id ?? 0)).toBe(true)
  expect(jobs(name).map((job) => job.JobStatus)).toEqual(['Error, Deleting, Printing', 'Normal'])
  vi.advanceTimersByTime(2000)
  expect(jobs(name).map((job) => job.Id)).toEqual([third?.Id])
  changePrinter(pc, name, { state: 'ready' })
  vi.advanceTimersByTime(1000)
  expect(jobs(name)).toEqual([])
  const paper = await paperOf(pc, name, 2)
  expect(paper.map((job) => [job.pageNumbers, job.pagesOut])).toEqual([
    [[1, 2, 3, 4], 2],
    [[6], 1],
  ])
  expect(windows.removePrintJob(name, 1)).toBe(false)
})

test('a printer that is paused in Windows ends its job, and begins no other', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const name = install()
  const { isPaused } = createRequire(import.meta.url)('/native/printer-jobs-win32-x64.cjs')
  const said = async () => [
    jobs(name).map((job) => [job.JobStatus, job.PagesPrinted]),
    (Number(printerNow(pc, name).helperSays.statusBits) & 1) === 1,
    await isPaused(name),
  ]
  for (const pages of ['1-3', '4']) await print(name, pages)
  vi.advanceTimersByTime(500)
  changePrinter(pc, name, { windowsQueue: 'paused' })
  vi.advanceTimersByTime(1500)
  expect(await said()).toEqual([
    [
      ['Printing', 3],
      ['Normal', 0],
    ],
    true,
    true,
  ])
  vi.advanceTimersByTime(60_000)
  expect(await said()).toEqual([[['Normal', 0]], true, true])
  changePrinter(pc, name, { windowsQueue: 'runs' })
  vi.advanceTimersByTime(1000)
  expect(await said()).toEqual([[], false, false])
})

test('a viewer that is ended leaves the pages that it has handed over', async () => {
  const name = install({ spoolMs: 200, pageMs: 0 })
  const viewer = spawn(path.join(pc.program, VIEWER), ['-print-to', name, '-silent', file])
  await expect.poll(() => jobs(name)[0]?.TotalPages ?? 0).toBeGreaterThan(0)
  expect(jobs(name)[0]?.JobStatus).toBe('Spooling, Printing')
  viewer.kill()
  await once(viewer, 'exit')
  const [paper] = await paperOf(pc, name)
  expect(paper?.pagesOut).toBeGreaterThan(0)
  expect(paper?.pagesOut).toBeLessThan(6)
})

test('the viewer fails where the real one does', async () => {
  const name = install()
  const broken = path.join(pc.temp, 'broken.pdf')
  fs.writeFileSync(broken, '%PDF-1.7 and no more')
  const calls = [
    ['-print-to', 'No Such Printer', file],
    ['-print-to', name, path.join(pc.temp, 'missing.pdf')],
    ['-print-to', name, broken],
    ['-print-to', name, '-print-settings', '7-9', file],
  ]
  const answers = await Promise.all(calls.map((args) => printFile(args)))
  expect(answers.map(({ exitCode }) => exitCode)).toEqual([1, 1, 1, 1])
  expect(jobs(name)).toEqual([])
})

test('the viewer leaves out in silence what it does not understand', async () => {
  const name = install({ pageMs: 0, papers: ['6寸', 'A4'], trays: ['Manual'] })
  await print(name, 'odd,bin=manual,paper=5寸,4-')
  await print(name, 'even,bin=7,paper=a5')
  expect(await paperOf(pc, name, 2)).toMatchObject([
    { pageNumbers: [5], tray: 'Manual', paper: 'A4', ignored: ['paper=5寸'] },
    { pageNumbers: [2, 4, 6], paper: 'A5', ignored: ['bin=7'] },
  ])
})

test('what lies beyond the sheet is lost, also of a picture, whose dots the viewer prints large', async () => {
  const name = install({ pageMs: 0, papers: ['A4', 'B5'] })
  const printed = async (document: string, settings = '') => {
    await printFile(['-print-to', name, '-silent', '-print-settings', settings, document])
    const { paper, lost } = (await paperOf(pc, name)).at(-1) ?? {}
    return [paper, lost]
  }
  // 1800 dots wide, 1200 high
  const photo = path.join(pc.temp, 'photo.jpg')
  fs.writeFileSync(photo, await makeFile('photo'))
  expect(await printed(photo, 'paper=A4')).toEqual(['A4', [59]])
  expect(await printed(file, '1,paper=A5')).toEqual(['A5', [50]])
  expect(await printed(file, '1,paper=B5')).toEqual(['A4', undefined])
  expect(await printed(file, '1,paperkind=13')).toEqual(['B5', [25]])
})

test('the list can lose a job, keep it or bring it back', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const history = async (jobFault: InstalledPrinter['jobFault']) => {
    const name = install({ jobFault })
    await print(name, '1')
    const listed = Array.from({ length: 6 }, () => {
      const count = jobs(name).length
      vi.advanceTimersByTime(999)
      return count
    })
    return listed.join('')
  }
  expect(await history('vanishes')).toBe('000000')
  expect(await history('stays')).toBe('111111')
  expect(await history('comes back')).toBe('110100')
})

test('a spooler that starts again prints its job from the first page, if the file is still there', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const name = install()
  await print(name)
  vi.advanceTimersByTime(2500)
  expect(windows.setSpooler('stopped')).toBe(true)
  expect(windows.spooler()).toBe('stop pending')
  vi.advanceTimersByTime(1000)
  expect([windows.spooler(), windows.win32Printers()]).toEqual(['stopped', []])
  expect((await print(name)).exitCode).toBe(1)
  windows.setSpooler('running')
  vi.advanceTimersByTime(10_000)
  expect((await paperOf(pc, name, 2)).map(({ pagesOut }) => pagesOut)).toEqual([2, 6])

  changePrinter(pc, name, { state: 'jam' })
  await print(name)
  windows.setSpooler('stopped')
  fs.rmSync(path.join(pc.windows, 'System32/spool/PRINTERS'), { recursive: true })
  windows.setSpooler('running')
  expect(jobs(name)).toEqual([])
  changeWindowsState(pc.windows, 'printing-faults', () => ({ spoolerRefuses: ['stopped'] }))
  expect([windows.setSpooler('stopped'), windows.setSpooler('running')]).toEqual([false, true])
})

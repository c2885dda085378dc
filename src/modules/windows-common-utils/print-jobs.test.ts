/*
 * Tests how the jobs of a printer are listed and cancelled through PowerShell, on a simulated PC.
 * Files are printed into a simulated queue, jobs are cancelled, and the list read afterwards shows
 * what is left. Other tests replace PowerShell's answer to see how empty, failed or unreadable
 * output is told apart. Where PowerShell is slow to start, the clock is wound on until the call is
 * done. Faults are cleared after each test.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeAll, describe, expect, test } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { printFile } from '../../../sim/printers/print-system.cjs'
import { testPages } from '../../../sim/printers/test-page'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault, type CommandFault, changeWindowsState } from '../../../sim/windows/state'
import { windUntilDone } from '../test-tools/wind-on'
import { WindowsCommonUtils } from '.'
import { commandsDuring, installPrinters, stopClock } from './test-tools'

const pc = thisPc()
const { cancelPrintJob, getPrintJobs, parsePrintJobsText } = WindowsCommonUtils
beforeAll(() => {
  answerInProcess()
  stopClock()
})
afterEach(() => changeWindowsState(pc.windows, 'faults', () => []))

test('jobs are listed with their state in words, and one of them can be cancelled', async () => {
  const file = path.join(pc.temp, 'order.pdf')
  fs.writeFileSync(file, await testPages())
  // With no delays the fault shows and the deletion takes effect at once, so the lists can be read
  // without moving the clock.
  const delays = { fault: 0, deletion: 0 }
  installPrinters({ name: 'Laser', state: 'out of paper', spoolMs: 0, delays })
  for (let job = 0; job < 2; job++) await printFile(['-print-to', 'Laser', '-silent', file])

  const [first, second] = [
    { Id: 1, DocumentName: file, JobStatus: 'Printing, PaperOut', Age: expect.any(Number) },
    { Id: 2, DocumentName: file, JobStatus: 'Normal', Age: expect.any(Number) },
  ]
  expect(await getPrintJobs('Laser')).toMatchObject({ jobs: [first, second], count: 2 })
  expect((await cancelPrintJob('Laser', '1')).success).toBe(true)
  // The printer is found in lower case as well.
  expect(await getPrintJobs('laser')).toMatchObject({ jobs: [{ Id: 2 }], count: 1 })
})

test('a job is cancelled also on a PC where PowerShell needs long to start', async () => {
  installPrinters({ name: 'Laser' })
  // A query is given up after 5000 ms, a cancellation after 20,000, so this delay fits only the
  // latter. There is no job 7, but success means just that PowerShell ended well.
  addCommandFault(pc.windows, { command: 'powershell', args: 'Remove-PrintJob', delay: 15_000 })
  expect(await windUntilDone(cancelPrintJob('Laser', 7))).toMatchObject({ success: true })
})

describe('a job that waits behind another', () => {
  const unlessBegun = true
  const listed = async (name: string) => {
    const { jobs } = (await getPrintJobs(name)) as { jobs: { Id: number }[] }
    return jobs.map(({ Id }) => Id)
  }
  async function print(name: string, count: number) {
    const file = path.join(pc.temp, 'order.pdf')
    fs.writeFileSync(file, await testPages())
    // A page takes 5000 ms, and for that long the second job waits behind the first.
    installPrinters({ name, spoolMs: 0, pageMs: 5000 })
    for (let job = 0; job < count; job++) await printFile(['-print-to', name, '-silent', file])
    return listed(name)
  }

  test('is deleted, unless it has its turn before PowerShell is there', async () => {
    const [first, second = 0] = await print('Laser 1', 2)
    await windUntilDone(cancelPrintJob('Laser 1', second, { unlessBegun }))
    expect(await listed('Laser 1')).toEqual([first])

    const [, next = 0] = await print('Laser 2', 2)
    // After 6000 ms the first job's 5000 are over and the second has begun. The script then finds
    // no waiting job of this id, so the output is empty and the job stays.
    addCommandFault(pc.windows, { command: 'powershell', args: 'Remove-PrintJob', delay: 6000 })
    const answer = await windUntilDone(cancelPrintJob('Laser 2', next, { unlessBegun }))
    expect([answer, await listed('Laser 2')]).toMatchObject([{ success: true, stdout: '' }, [next]])
  })

  test('is deleted together with the others', async () => {
    const [first, ...others] = await print('Laser 3', 20)
    const found: unknown[] = []
    const commands = await commandsDuring(async () => {
      // The first call puts off writing its script until the running code has finished. The 18
      // calls after it add their ids in the meantime, so one PowerShell deletes all 19.
      const deletions = others.map((id) => cancelPrintJob('Laser 3', id, { unlessBegun }))
      for (const answer of await windUntilDone(Promise.all(deletions))) {
        // The shared output describes all the deleted jobs, but each caller gets its own job out
        // of it.
        found.push(answer.success && JSON.parse(answer.stdout).Id)
      }
    })
    expect([found, await listed('Laser 3'), commands]).toEqual([others, [first], ['powershell']])
  })
})

// The id goes into the script without quotes, so anything but digits is turned down before a
// process starts.
test.each(['1; Remove-Item x', '1.5', -1, '', Number.NaN])('%j is no job id', async (id) => {
  const commands = await commandsDuring(async () =>
    expect((await cancelPrintJob('Laser', id)).success).toBe(false),
  )
  expect(commands).toEqual([])
})

/**
 * A job needs at least two more words behind its id and document name. The blank line and "9  cut"
 * fall short of that, which leaves two jobs from the four lines under the rule.
 */
const TABLE = `
Id DocumentName JobStatus SubmittedTime
-- ------------ --------- -------------
7  order.pdf    Printing  2026/1/5 9:30:00

8  big one.pdf  Error, Printing 2026/1/5 9:31:00
9  cut`

// An empty output is an empty queue only if nothing complained, and progress wrapped in XML is no
// complaint. The warning followed by "[]" is neither JSON nor, with its two lines, long enough for
// a table.
test.each<[string, Omit<CommandFault, 'command'>, object]>([
  ['nothing', { stdout: '' }, { success: true, jobs: [], count: 0 }],
  [
    'nothing and tells its progress',
    { stdout: '', stderr: '#< CLIXML\n<Objs><Obj S="progress">…</Obj></Objs>', exitCode: 0 },
    { success: true, count: 0 },
  ],
  [
    'only an error',
    { stderr: '拒绝访问', exitCode: 0 },
    { success: false, error: 'Get-PrintJob 无输出且命令报错: 拒绝访问' },
  ],
  ['an error and fails', { stderr: '拒绝访问' }, { success: false, code: 1 }],
  ['a warning', { stdout: '警告: x\n[]' }, { error: '打印作业输出无法解析（非预期格式）' }],
  [
    'a table',
    { stdout: TABLE },
    {
      success: true,
      count: 2,
      jobs: [
        { Id: '7', DocumentName: 'order.pdf', JobStatus: 'Printing', Age: 0 },
        { Id: '8', JobStatus: 'one.pdf Error, Printing', SubmittedTime: '2026/1/5 9:31:00' },
      ],
    },
  ],
])('PowerShell answers %s', async (_what, fault, answer) => {
  addCommandFault(pc.windows, { command: 'powershell', ...fault })
  expect(await getPrintJobs('Laser')).toMatchObject(answer)
})

test('a printer that Windows does not know has no empty queue', async () => {
  expect(await getPrintJobs('Nobody')).toMatchObject({ success: false })
  // The error has to arrive as plain text: the pattern allows no "<" behind the message, so
  // leftover XML would fail.
  const error = expect.stringMatching(/Get-PrintJob : 找不到指定的打印机。\r\n[^<]*$/)
  expect(await cancelPrintJob('Nobody', 1)).toMatchObject({ success: false, error })
  expect(parsePrintJobsText('a\nb')).toMatchObject({ success: false })
})

import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault, changeWindowsState } from '../../../sim/windows/state'
import { delay } from '../../shared/time-limit'
import { WindowsCommonUtils } from '.'
import { stopClock } from './test-tools'

vi.mock('../../shared/time-limit', async (load) => ({ ...(await load<object>()), delay: vi.fn() }))

const pc = thisPc()
const { checkSpoolerService, clearSpoolDirectory, restartSpoolerService } = WindowsCommonUtils
beforeAll(() => {
  answerInProcess()
  stopClock()
})
afterEach(() => changeWindowsState(pc.windows, 'faults', () => []))

const english = { language: 'en-US' }
const stopped = { isRunning: false, isStopped: true, state: '1' }

test.each([
  [
    '        STATE              : 4  RUNNING',
    { status: 'running', details: { isRunning: true, isStopped: false, state: '4' } },
  ],
  ['STATE: 1  STOPPED', { status: 'stopped', details: stopped, command: 'net start spooler' }],
  ['状态 : 4  RUNNING', { status: 'running', details: { state: 'unknown' } }],
  [
    'STATE : 3  STOP_PENDING',
    { success: false, error: '无法解析 spooler 服务状态: STATE : 3  STOP_PENDING' },
  ],
  ['', { success: false, error: '无法解析 spooler 服务状态: 空输出' }],
])('the service answers %j', async (stdout, status) => {
  addCommandFault(pc.windows, { command: 'cmd', args: 'sc query spooler', stdout })
  expect(await checkSpoolerService()).toMatchObject(status)
})

test.each([
  ['net stop', { success: false, error: expect.stringMatching(/^停止服务失败: .*拒绝访问/s) }, []],
  [
    'net start',
    { success: false, error: expect.stringMatching(/^启动服务失败: .*拒绝访问/s) },
    [3000],
  ],
  ['sc query', { success: false, isRunning: false }, [3000, 5000]],
  ['nothing', { success: true, isRunning: true, output: { state: '4' } }, [3000, 5000]],
])('a restart in which %s fails', async (failing, result, pauses) => {
  changeWindowsState(pc.windows, 'system', (system) => void Object.assign(system, english))
  addCommandFault(pc.windows, { command: 'cmd', args: 'net', stdout: '' })
  addCommandFault(pc.windows, { command: 'cmd', args: failing, stderr: '拒绝访问' })
  const pause = vi.mocked(delay).mockReset()
  expect(await restartSpoolerService()).toMatchObject(result)
  expect(pause.mock.calls.flat()).toEqual(pauses)
})

test('the spool folder is emptied as far as it can be', async () => {
  const folder = path.join(pc.temp, 'PRINTERS')
  fs.mkdirSync(path.join(folder, 'in use'), { recursive: true })
  for (const name of ['00002.SPL', '00002.SHD']) fs.writeFileSync(path.join(folder, name), '')
  const counts = { success: true, deleted: 2, failed: 1, total: 3 }
  expect(await clearSpoolDirectory(folder)).toEqual(counts)
  expect(fs.readdirSync(folder)).toEqual(['in use'])
  expect(await clearSpoolDirectory()).toMatchObject({ success: false })
})

import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { type CommandFault, changeWindowsState } from '../../../sim/windows/state'

answerInProcess()
const GUID = '5f0c2a1e-7d43-4b8a-9c36-e1b2d4a6f870'
const ID = createHash('sha256').update(GUID).digest('hex')
const cache = path.join(app.getPath('userData'), '.device_unique_id')

/** What the registry command does instead of its work. */
const answerWith = (fault?: Partial<CommandFault>) =>
  changeWindowsState(thisPc().windows, 'faults', () =>
    fault ? [{ command: 'reg', ...fault }] : [],
  )

/** The module as a new run of the program finds it. */
async function startAnew() {
  vi.resetModules()
  return import('./device-id')
}

beforeEach(() => {
  fs.mkdirSync(path.dirname(cache), { recursive: true })
  fs.rmSync(cache, { force: true })
  answerWith()
})

test('the id is the hash of the registry text, asked for once and kept for later starts', async () => {
  const { getDeviceId, getDeviceUniqueId } = await startAnew()
  expect(getDeviceId()).toBeUndefined()
  expect(await Promise.all([getDeviceUniqueId(), getDeviceUniqueId()])).toEqual([ID, ID])
  expect(getDeviceId()).toBe(ID)
  expect(fs.readFileSync(cache, 'utf8')).toBe(ID)

  answerWith({ exitCode: 1 })
  fs.appendFileSync(cache, '\r\n')
  expect(await (await startAnew()).getDeviceUniqueId()).toBe(ID)
  expect(fs.readFileSync(cache, 'utf8')).toBe(`${ID}\r\n`)
})

test.each([ID.toUpperCase(), GUID, `device_${ID}`, ''])(
  'the id of an earlier version is derived again: %j',
  async (old) => {
    fs.writeFileSync(cache, old)
    answerWith({ stdout: `\r\n  MachineGuid  REG_SZ \t ${GUID.toUpperCase()} \r\n\r\n` })
    expect(await (await startAnew()).getDeviceUniqueId()).toBe(ID)
    expect(fs.readFileSync(cache, 'utf8')).toBe(ID)
  },
)

test('after two failed attempts there is no id for this run', async () => {
  answerWith({ stdout: 'no such value' })
  const { getDeviceId, getDeviceUniqueId } = await startAnew()
  const failure =
    '无法获取机器唯一ID（MachineGuid），已重试 2 次。最后错误: 无法解析 MachineGuid 输出: no such value'
  await expect(getDeviceUniqueId()).rejects.toThrow(failure)
  answerWith()
  await expect(getDeviceUniqueId()).rejects.toThrow(failure)
  expect([getDeviceId(), fs.existsSync(cache)]).toEqual([undefined, false])
})

test('one failed attempt is made good by the second', async () => {
  answerWith({ exitCode: 1, times: 1 })
  expect(await (await startAnew()).getDeviceUniqueId()).toBe(ID)
})

/*
 * Exercises switching autostart on and off, and asking for it, with `reg` answered by the
 * simulated Windows, whose registry the tests read back. Faults added to that state make single
 * commands fail, which shows how refusals are told from other failures.
 */
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { answerInProcess } from '../../../sim/windows/child-processes.cjs'
import { addCommandFault, changeWindowsState, readWindowsState } from '../../../sim/windows/state'
import { getAutostartStatus, setAutostart } from './autostart'

answerInProcess()
const { windows } = thisPc()
/**
 * The simulated registry is keyed by the long name of the hive, while the program passes the short
 * `HKCU`.
 */
const RUN_KEY = 'HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'
const blocked = {
  success: false,
  error: '开机自启动设置被电脑安全助手阻止，请先关闭安全软件或在安全软件中允许此操作',
}
const failed = { success: false, error: '设置开机自启动失败' }

beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(() => {
  // Faults live in the shared Windows state and would otherwise reach the next test.
  changeWindowsState(windows, 'faults', () => [])
  vi.unstubAllGlobals()
})

test('the program starts with Windows, or no longer', async () => {
  expect(await getAutostartStatus()).toEqual({ success: true, enabled: false })
  // Nothing is there to delete yet: the deletion fails, the query after it finds no value, and
  // that counts as success.
  expect(await setAutostart(false)).toEqual({ success: true })
  expect(await setAutostart(true)).toEqual({ success: true })
  expect(await setAutostart(true)).toEqual({ success: true })
  expect(readWindowsState(windows, 'registry')[RUN_KEY]).toEqual({
    澜舟印坊: { type: 'REG_SZ', data: `"${app.getPath('exe')}"` },
  })
  expect(await getAutostartStatus()).toEqual({ success: true, enabled: true })
  expect(await setAutostart(false)).toEqual({ success: true })
  expect(await getAutostartStatus()).toEqual({ success: true, enabled: false })
})

// The code 5 has to follow the word directly: in "ERROR: 15" a 1 comes first, so that is an
// ordinary failure.
test.each([
  ['ERROR: Access is denied.', blocked],
  ['错误: 拒绝访问。', blocked],
  ['System error 5 has occurred.', blocked],
  ['发生系统错误 5。', blocked],
  ['ERROR: 15 values are too many.', failed],
  ['ERROR: Invalid syntax.', failed],
])('a change refused with %j is told, also when the value should go', async (stderr, answer) => {
  // The value must exist, or the refused deletion below would pass for a value already gone.
  await setAutostart(true)
  addCommandFault(windows, { command: 'reg', args: 'add', stderr })
  addCommandFault(windows, { command: 'reg', args: 'delete', stderr })
  expect(await setAutostart(true)).toEqual(answer)
  expect(await setAutostart(false)).toEqual(answer)
})

test('a value that may still be there does not count as removed', async () => {
  // Without `args` the fault also hits the query after the deletion, so its failure does not prove
  // that the value is absent.
  addCommandFault(windows, { command: 'reg', stderr: 'ERROR: Access is denied.' })
  expect(await setAutostart(false)).toEqual(blocked)
})

test('other systems have no autostart', async () => {
  vi.stubGlobal('process', { ...process, platform: 'linux' })
  const refused = { success: false, error: '仅支持Windows系统' }
  expect([await setAutostart(true), await getAutostartStatus()]).toEqual([refused, refused])
})

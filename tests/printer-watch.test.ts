/*
 * Counts the running watch helpers while the printer status source is switched to legacy and back,
 * then quits through the window and expects none to be left.
 */
import { expect, test } from 'vitest'
import { isRunning } from '../sim/windows/pc-folder.cjs'
import { changeWindowsState, readWindowsState } from '../sim/windows/state'
import type {} from '../ui/env'
import { startTerminal } from './program'
import { operationLog } from './state'

test('the watch helper follows the settings, and ends with the program even if it does not listen', async () => {
  const terminal = startTerminal()
  const { pc } = terminal
  // The helper now outlives a request to stop, so the counts of 0 below need more than asking.
  changeWindowsState(pc.windows, 'printing-faults', () => ({ watch: { survivesStop: true } }))
  const helpers = () =>
    readWindowsState(pc.windows, 'processes').filter(
      ({ name, pid }) => name === 'printer-watch.exe' && isRunning(pid),
    ).length
  const page = await terminal.page('澜舟印坊')
  const set = (changes: object) =>
    page.evaluate((given) => window.appBridge?.updateAppConfig(given), changes)
  await expect.poll(helpers).toBe(1)
  // With minimize_to_tray off, the close button below leads to the confirmation and a real exit.
  await set({ printer_status_source: 'legacy', minimize_to_tray: false })
  await expect.poll(helpers).toBe(0)
  await set({ printer_status_source: 'go' })
  await expect.poll(helpers).toBe(1)

  await terminal.click('澜舟印坊', '关闭')
  await terminal.answer('关闭确认', '确定')
  expect(await terminal.exit).toBe(0)
  await expect.poll(helpers).toBe(0)
  // Entries without a "to" are no switches and drop out.
  const switches = operationLog(pc).flatMap((entry) => ('to' in entry ? [entry.to] : []))
  expect(switches).toEqual(['legacy', 'go'])
})

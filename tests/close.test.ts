import { expect, test } from 'vitest'
import { createPc } from '../sim/pc'
import { addCommandFault } from '../sim/windows/state'
import type {} from '../ui/env'
import { picture } from './pictures'
import { orGone, startTerminal } from './program'
import { hasData, operationLog, printSystemStarted, readData, writeData } from './state'

const NAME = '澜舟印坊'

test('closing hides the window in the tray, from where it comes back and ends the program', async () => {
  const terminal = startTerminal()
  const page = await terminal.page(NAME)
  await page.evaluate(() => localStorage.setItem('access_token', 'secret'))
  await terminal.click(NAME, '关闭')
  await terminal.event('window-hide')
  await picture(await terminal.page('notification: 程序已最小化到系统托盘'), 'closed to the tray')
  await picture(await terminal.page('tray'), 'tray menu')
  await expect.poll(() => hasData(terminal.pc, 'hide-on-startup')).toBe(true)

  await terminal.clickTray('显示主窗口')
  await terminal.event('window-show')
  await expect.poll(() => hasData(terminal.pc, 'hide-on-startup')).toBe(false)

  // With the manual open, the main window is not the last one to close.
  await terminal.clickTray('打开操作手册')
  await terminal.clickTray('退出')
  await picture(await terminal.page('message box: 关闭确认'), 'confirm quitting')
  await terminal.answer('关闭确认', '确定')
  expect(await terminal.exit).toBe(0)
  expect(readData(terminal.pc, 'exit-flag.json').reason).toBe('normal')
  expect(hasData(terminal.pc, 'watchdog-stop')).toBe(true)
  const shutdown = operationLog(terminal.pc).filter(({ action }) => action === 'app_shutdown')
  expect(shutdown.map(({ detail }) => detail)).toEqual(['应用退出（forceQuit=true）'])

  const next = startTerminal({ pc: terminal.pc })
  const after = await next.page(NAME)
  expect(await after.evaluate(() => localStorage.getItem('access_token'))).toBeNull()
})

test('the evening shutdown is an orderly end, and the morning shows the window', async () => {
  const terminal = startTerminal()
  const { pc } = terminal
  writeData(pc, { 'exit-flag.json': { reason: 'crash' } })
  await terminal.page(NAME)
  await terminal.printed('[Watchdog] started')
  await terminal.click(NAME, '关闭')
  await terminal.event('window-hide')
  await terminal.power('shutdown')
  await terminal.ended
  expect(readData(pc, 'exit-flag.json').reason).toBe('normal')
  expect(hasData(pc, 'watchdog-stop')).toBe(true)
  const morning = startTerminal({ pc })
  await morning.event('window-show')
})

test('without its icon there is no tray to hide in, and closing ends the program', async () => {
  const missingFiles = ['src/assets/icons/icon.ico', 'src/assets/icons/icon_256.png']
  const terminal = startTerminal({ faults: { missingFiles } })
  await terminal.click(NAME, '关闭')
  await terminal.answer('关闭确认', '确定')
  expect(await terminal.exit).toBe(0)
})

test('the program refuses to close while a task prints', async () => {
  const terminal = startTerminal()
  const { pc } = terminal
  const page = await terminal.page(NAME)
  await printSystemStarted(pc)
  writeData(pc, {
    'print-queue.json': {
      queue: [{ id: '7_Laser_1', order_no: 'A1007', status: 'processing', startedAt: new Date() }],
    },
  })
  await page.evaluate(() => window.appBridge?.updateAppConfig({ minimize_to_tray: false }))
  await terminal.click(NAME, '关闭')
  const box = await terminal.page('message box: 无法关闭')
  await box.getByText('A1007').waitFor()
  await picture(box, 'close refused')
  await terminal.answer('无法关闭', '确定')
  await page.getByRole('button', { name: '最小化' }).waitFor()
})

test('the close password is asked until it is right, however the prompt was left', async () => {
  const terminal = startTerminal()
  const page = await terminal.page(NAME)
  await page.evaluate(() =>
    window.appBridge?.updateAppConfig({ minimize_to_tray: false, close_password: ' 8841' }),
  )
  await terminal.click(NAME, '关闭')
  await terminal.answer('关闭确认', '确定')
  const field = page.getByLabel('请输入关闭密码以退出程序')
  await field.fill('8841')
  await field.press('Enter')
  await page.getByText('密码错误，请重新输入').waitFor()
  await picture(page, 'close password')

  await page.reload()
  await field.waitFor()
  await page.evaluate(() => window.appBridge?.minimizeWindow())
  await terminal.event('window-minimize')
  void page.evaluate(() => window.appBridge?.closeWindow()).catch(() => {}) // answered by the end
  await terminal.event('window-restore')
  await terminal.answer('关闭确认', '确定')
  await field.fill(' 8841')
  await orGone(field.press('Enter'))
  expect(await terminal.exit).toBe(0)
})

test('Windows commands that hang hold up neither the window nor the end', async () => {
  const pc = createPc()
  const hanging = [{ command: 'powercfg', args: '/change' }, { command: 'tasklist' }]
  for (const call of hanging) addCommandFault(pc.windows, { ...call, hang: true })
  const terminal = startTerminal({ pc, clock: true })
  const page = await terminal.page(NAME)
  await terminal.printed('time-outs found')
  await page.evaluate(() => window.appBridge?.updateAppConfig({ minimize_to_tray: false }))
  await terminal.click(NAME, '关闭')
  await terminal.answer('关闭确认', '确定')
  await terminal.printed('[Cleanup] begins')
  await terminal.advance(5000)
  await terminal.event('stored-data-cleared')
  await terminal.event('window-closed')
  void terminal.advance(3000).catch(() => {}) // nobody is left to answer
  expect(await terminal.exit).toBe(0)
})

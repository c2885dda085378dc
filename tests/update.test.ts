/*
 * Plays an operator who updates the terminal on a simulated PC, once through a chain of faults and
 * once in the middle of a print. A fault is set in the simulated cloud, printer or Windows before
 * the step that has to meet it, and the test then waits for what the page, the disk or the paper
 * shows. An update replaces the running program, so the operator is fetched anew before the new
 * page is used. Files, faults and orders carry over from step to step, which makes the order of
 * the steps part of each test.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type Cloud, startCloud } from '../sim/cloud'
import { deploymentFor, hostRulesFor } from '../sim/deployment'
import { createPc } from '../sim/pc'
import { changePrinter, paperOf, printerNow } from '../sim/printers'
import { startShop } from '../sim/shop'
import { addCommandFault, changeWindowsState } from '../sim/windows/state'
import { picture } from './pictures'
import { killProgram, orGone, startTerminal, type Terminal } from './program'
import { dataFolder, hasData, readData, writeData } from './state'

const LASER = 'Front Desk Laser'
const TAG = '点击重启更新'

/** What the release platform was told of the updates, one text a receipt. */
const receipts = (cloud: Cloud) =>
  cloud.requests
    .filter(({ path }) => path === '/api/platform/update/report')
    .map(({ body }) => `${body?.status} ${body?.error_message}`.trim())

/** The operator at the program that runs now; an update ends one and starts the next. */
async function operatorAt(terminal: Terminal) {
  await terminal.event('browser')
  const page = await terminal.page('澜舟印坊')
  return {
    page,
    // The exact name matters: '立即更新' is also the end of '我已知晓后果，仍要立即更新', and a loose match could
    // take one button for the other.
    press: (name: string) => orGone(page.getByRole('button', { name, exact: true }).click()),
    reads: (text: string) => page.getByText(text).first().waitFor(),
  }
}

test('whatever breaks an update, a few clicks bring it to its end, and no print is cut off unasked', async () => {
  const cloud = await startCloud()
  onTestFinished(() => cloud.stop())
  cloud.offerRelease()
  const pc = createPc({ deployment: deploymentFor(cloud.url) })
  const start = () =>
    startTerminal({ pc, clock: true, env: { SIM_HOSTS: hostRulesFor(cloud.url) } })
  const installers = path.join(dataFolder(pc), 'updateData')
  // Throws as long as the folder is missing; the polls below count that as "not yet" and ask
  // again.
  const sizes = () =>
    fs.readdirSync(installers).map((name) => fs.statSync(path.join(installers, name)).size)
  // Stands for data that an update has to leave alone. It is read back after the failed
  // replacement and again after the successful one.
  writeData(pc, { 'of-this-shop.json': { kept: true } })

  cloud.answer('/uploads/*', { transfer: 'stalled' })
  let terminal = start()
  let operator = await operatorAt(terminal)
  await operator.reads('发现新版本 v1.6.0')
  await picture(operator.page, 'update, offered')
  await operator.press('立即更新')
  // The stalled transfer holds the download at exactly this size, so the kill below is sure to
  // fall into the middle of it.
  await expect.poll(sizes).toEqual([2_500_000])
  killProgram(pc)
  await terminal.stop()

  cloud.answer('/uploads/*', { transfer: 'cut', times: 1 })
  terminal = start()
  operator = await operatorAt(terminal)
  // What lies on disk is only half of it.
  await operator.press(TAG)
  await operator.reads('安装包校验失败，请重新下载')
  await operator.press(TAG)
  await operator.reads('aborted')
  // The text is 8 bytes long, so the whole reply has 8000, and it stalls at 4000. A single file of
  // that size also proves that the 2,500,000 bytes from before are gone.
  cloud.answer('/uploads/*', { body: 'damaged '.repeat(1000), transfer: 'stalled', times: 1 })
  await operator.press('重新下载')
  await expect.poll(sizes).toEqual([4000])
  await operator.page.getByRole('dialog').getByRole('button', { name: '最小化' }).click()
  await operator.page.getByRole('button', { name: '点击恢复窗口' }).waitFor()
  await picture(operator.page, 'update, minimised')
  // Takes the page's own state away during a download. That '立即安装' can be pressed further down
  // shows that the reloaded page finds the update again.
  await operator.page.reload()
  await operator.page.getByRole('navigation').waitFor()
  cloud.answer('/uploads/*')
  // The clock may move only after this message; moved earlier, the five seconds could pass before
  // anything waits for them.
  await terminal.printed('tried again')
  await terminal.advance(5000)

  // At an hour a page the order stays in print for as long as the dialog is looked at.
  changePrinter(pc, LASER, { pageMs: 3_600_000 })
  // The order needs a linked terminal as its addressee. After this wait `linked[0]` exists, and
  // the `?? ''` only satisfies the type.
  await expect.poll(() => cloud.linked).toHaveLength(1)
  cloud.pushOrder(cloud.linked[0] ?? '', { printer: LASER })
  const statuses = () =>
    readData(pc, 'print-queue.json').queue.map(({ status }: { status: string }) => status)
  await expect.poll(statuses).toEqual(['processing'])
  await operator.press('立即安装')
  await operator.reads('检测到 1 个任务正在打印')
  await picture(operator.page, 'update, an order is printing')
  await operator.press('继续打印，稍后手动更新')
  // Whoever puts the dialog away finds the update there.
  await operator.page.getByRole('button', { name: TAG }).waitFor()
  // Lets the held page out. One paper and an empty queue then show that putting the update off has
  // left the print whole.
  changePrinter(pc, LASER, { pageMs: 10 })
  expect(await paperOf(pc, LASER)).toHaveLength(1)
  await expect.poll(statuses).toEqual([])

  // Fails the first of two installer calls, the one with `/update`. The program is still running
  // then, so it can show the exit code itself and take another order.
  addCommandFault(pc.windows, { command: 'installer', args: '/update', exitCode: 3, times: 1 })
  const refused = '安装程序启动后立即退出（退出码 3），安装未开始'
  await operator.press('立即安装')
  await operator.reads(refused)
  // The printing goes on.
  cloud.pushOrder(cloud.linked[0] ?? '', { printer: LASER })
  expect(await paperOf(pc, LASER, 2)).toHaveLength(2)
  await expect.poll(statuses).toEqual([])
  // This call fails when the program has already made way for the installer: it exits with 0, and
  // the old version has to come back by itself.
  addCommandFault(pc.windows, { command: 'installer', args: '/replace', exitCode: 1, times: 1 })
  await operator.press('立即安装')
  expect(await terminal.exit).toBe(0)
  operator = await operatorAt(terminal)
  await operator.reads('v1.5.6')
  expect(readData(pc, 'exit-flag.json').reason).toBe('update')
  expect(readData(pc, 'of-this-shop.json')).toEqual({ kept: true })

  // Held up, or the program that it starts could be the one that is killed.
  addCommandFault(pc.windows, { command: 'installer', args: '/replace', hang: true })
  const commands = () => fs.readFileSync(path.join(pc.log, 'commands.jsonl'), 'utf8')
  // Splitting gives one part more than there are matches: one earlier call gives 2, the next makes
  // it 3. Only the growth counts, so the call from the failed replacement does no harm.
  const handedOver = commands().split('/replace').length
  await operator.press(TAG)
  await expect.poll(() => commands().split('/replace').length).toBeGreaterThan(handedOver)
  killProgram(pc)
  // Without the fault the held installer goes on, and the new version comes up with no further
  // click.
  changeWindowsState(pc.windows, 'faults', () => [])
  operator = await operatorAt(terminal)
  await operator.reads('v1.6.0')
  await expect.poll(() => fs.readdirSync(installers)).toEqual([])
  // `count()` does not wait, so this stands after the waits for the new version and the emptied
  // folder.
  expect(await operator.page.getByRole('button', { name: TAG }).count()).toBe(0)
  // The page takes it as the sign that nobody has reinstalled the program by hand.
  await expect.poll(() => hasData(pc, '.cold_update_marker')).toBe(false)
  expect(readData(pc, 'of-this-shop.json')).toEqual({ kept: true })
  // Only the cut transfer and the installer's exit code 3 are reported with a 2. The kill and the
  // failed check of the file add no such entry, and the single 1 comes last.
  await expect
    .poll(() => receipts(cloud))
    .toEqual(['0', '0', '2 aborted', '0', `2 ${refused}`, '1'])
})

test('an installation that does not wait cuts a print off, and the new version prints all of it', async () => {
  const { cloud, pc, terminal, stop } = await startShop()
  onTestFinished(async () => {
    killProgram(pc)
    await stop()
  })
  cloud.offerRelease()
  let operator = await operatorAt(terminal)
  await operator.press('立即更新')
  await operator.page.getByRole('button', { name: '立即安装' }).waitFor()
  // Slow spooling keeps the order unfinished while the operator clicks through the warning.
  changePrinter(pc, LASER, { pageMs: 10, spoolMs: 1000 })
  await expect.poll(() => cloud.linked).toHaveLength(1)
  cloud.pushOrder(cloud.linked[0] ?? '', { printer: LASER, pages: 12 })
  // More than one page in the job proves that printing has begun; before there is a job, the 0
  // keeps the poll going.
  await expect.poll(() => printerNow(pc, LASER).jobs[0]?.TotalPages ?? 0).toBeGreaterThan(1)
  // Somebody has to grant the installer its rights, and takes his time.
  addCommandFault(pc.windows, { command: 'installer', args: '/replace', hang: true })
  await operator.press('立即安装')
  await operator.press('我已知晓后果，仍要立即更新')
  expect(await terminal.exit).toBe(0)
  await expect.poll(() => printerNow(pc, LASER).jobs).toEqual([])
  const before = await paperOf(pc, LASER)
  changeWindowsState(pc.windows, 'faults', () => [])
  // This order of 12 pages is complete at 13 pages out, the number awaited from the new version
  // below. Its absence here proves that the print was really cut off.
  expect(before.map(({ pagesOut }) => pagesOut)).not.toContain(13)
  operator = await operatorAt(terminal)
  await operator.reads('v1.6.0')
  changePrinter(pc, LASER, { spoolMs: 10 })
  await terminal.click('异常任务提示', '跳过不处理')
  // A few pages lie there from before.
  const pages = async () => (await paperOf(pc, LASER)).map(({ pagesOut }) => pagesOut)
  await expect.poll(pages).toContain(13)
  // They did not count as the order.
  expect(cloud.requests.filter(({ body }) => body?.status === 'completed')).toEqual([])
})

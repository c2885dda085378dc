/*
 * Shows the log page in four states and lets one deed ask for the push log again. Pushed orders
 * come from the simulated cloud's store, while local notes come from the main process's answer to
 * query-local-logs, so the two lists are filled separately.
 */
import { expect } from 'vitest'
import { DEVICE } from '../../ui/test-tools/usual-answers'
import { deed } from './deed'
import { screen } from './screen'
import { type Stage, toastCame } from './studio'

const aDay = ({ cloud }: Pick<Stage, 'cloud'>) => {
  for (let order = 1; order <= 45; order += 1) cloud.pushOrder(DEVICE)
}
/**
 * The index becomes the last digit of the minute: the four entries run from 09:30:42 to 09:33:42.
 * More than ten would break the timestamp.
 */
const entries = [
  {
    level: 'info',
    action: 'print_success',
    printer: '前台黑白机',
    detail: '订单 2606110931540，3 个文件',
  },
  {
    level: 'warn',
    action: 'print_submit_warn',
    printer: 'Front Desk Color',
    detail: '提交较慢，用时 8.2 秒',
  },
  {
    level: 'error',
    action: 'print_failed',
    printer: '后间 A3 彩色',
    detail:
      '订单 2606110921663：打印机缺纸，请添加纸张后重试，其余文件将在恢复后自动继续打印，无需再次提交订单',
  },
  { level: 'info', action: 'update_flow', detail: 'check' },
].map((entry, index) => ({
  ts: `2027-03-01T09:3${index}:42.000Z`,
  terminal_id: '3001',
  device_id: DEVICE,
  ...entry,
}))

/**
 * Serves the filled and the empty list alike, so it waits for whichever of the two signs comes.
 * Without first(), several matches at once would make waitFor fail.
 */
const openLocal = async ({ page }: Stage) => {
  await page.getByRole('tab').nth(1).click()
  await page.getByText('update_flow').or(page.locator('.empty:visible')).first().waitFor()
}

screen('logs', {
  'pushed to this terminal': {
    at: '/logs',
    as: 'demo',
    cloud: (cloud) => aDay({ cloud }),
    until: ({ page }) => page.getByRole('cell').first().waitFor(),
  },
  'nothing was pushed, the cloud is away': {
    at: '/logs',
    as: 'demo',
    cloud: (cloud) => cloud.answer('/print/order-push-log/list', { status: 500 }),
    until: (stage) => toastCame(stage, 'error'),
  },
  'noted on this terminal': {
    at: '/logs',
    as: 'demo',
    main: { 'query-local-logs': { value: { total: 1284, page: 1, pageSize: 20, items: entries } } },
    until: openLocal,
  },
  'nothing noted': { at: '/logs', as: 'demo', until: openLocal },
})

const firstOrder = ({ page }: Stage) => page.getByRole('cell').nth(1)
deed('the push log is asked for', {
  asks: ['/print/order-push-log/list'],
  at: '/logs',
  as: 'demo',
  cloud: (cloud) => aDay({ cloud }),
  first: (stage) => firstOrder(stage).waitFor(),
  act: async (stage) => {
    const { cloud, page } = stage
    // Pushed after the table is drawn, so the row appears only if the form really asks the cloud
    // again.
    cloud.pushOrder(DEVICE)
    await page.locator('form:visible [type="submit"]').click()
  },
  // The expected number is read once, after the push; only the cell's text is polled.
  done: (stage) =>
    expect
      .poll(() => firstOrder(stage).textContent())
      .toContain(String(stage.cloud.store.pushes[0]?.order_sn)),
})

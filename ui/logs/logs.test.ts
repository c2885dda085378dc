import { beforeEach, expect, test } from 'vitest'
import { setUpPage } from '../test-tools/test-page'
import { installColumnResize, MIN_COLUMN_WIDTH } from './column-resize'
import { formatDetail, formatLocalTs, getActionText, getMessageTypeText } from './formatters'
import { buildPagerPages } from './paged-log'
import { useLocalLogs } from './useLocalLogs'
import { useRemoteLogs } from './useRemoteLogs'

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
})
const LIST = '/print/order-push-log/list'
const rows = (count: number) => Array.from({ length: count }, (_, id) => ({ id }))

test.each([
  [1, 10, [1, 2, 3, 4, 5, '...', 10]],
  [7, 10, [5, 6, 7, 8, 9, 10]],
  [10, 10, [6, 7, 8, 9, 10]],
  [1, 3, [1, 2, 3]],
  [1, 6, [1, 2, 3, 4, 5, 6]],
  [1, 0, []],
])('page %d of %d offers %j', (page, count, pages) => {
  expect(buildPagerPages(page, count)).toEqual(pages)
})

test('the push log is asked by page and filter, and a page beyond the last gives way to the last', async () => {
  const remote = useRemoteLogs()
  cloud.replies[LIST] = ({ page }) => ({
    code: 200,
    data: { list: Number(page) > 3 ? [] : rows(5), total: 45 },
  })
  await remote.choosePushType(5)
  remote.filterRemote.dateRange = ['2027-03-01']
  await remote.log.changePage(5)
  remote.filterRemote.dateRange = ['2027-03-01', '2027-03-02']
  await remote.chooseMessageType('cancel_order')
  const usual = { page_size: 20, device_unique_id: 'd0'.repeat(32), push_type: 5 }
  expect(cloud.bodiesOf(LIST)).toEqual([
    { ...usual, page: 1 },
    { ...usual, page: 5 },
    { ...usual, page: 3 },
    {
      ...usual,
      page: 3,
      message_type: 'cancel_order',
      start_date: '2027-03-01',
      end_date: '2027-03-02',
    },
  ])
  expect([remote.log.pagination.page, remote.log.totalPage.value]).toEqual([3, 3])

  cloud.replies[LIST] = 'unreachable'
  await remote.resetRemote()
  expect([remote.log.list.value.length, remote.log.loading.value]).toEqual([5, false])
  expect(remote.log.failed.value).toBe(true)

  // Without a total the rows still count.
  cloud.replies[LIST] = { code: 200, data: { list: rows(20) } }
  await remote.log.changePage(2)
  expect([remote.log.pagination.page, remote.log.failed.value]).toEqual([2, false])
  // The table could not be drawn from anything but rows.
  cloud.replies[LIST] = { code: 200, data: { list: {} } }
  await remote.log.fetch()
  expect(remote.successCountRemote.value).toBe(0)
})

test('the newest question fills the table, and the same level twice means all levels', async () => {
  const local = useLocalLogs()
  const items = (text: string) => ({
    total: 1,
    page: 1,
    pageSize: 20,
    items: [{ ts: text, terminal_id: '', device_id: '', level: 'info', action: text }],
  })
  main.instead('query-local-logs', { value: items('old'), after: 30 })
  const old = local.toggleLevel('info')
  main.instead('query-local-logs', { value: items('new') })
  await local.toggleLevel('warn')
  await old
  expect(local.log.list.value[0]?.action).toBe('new')
  await local.toggleLevel('warn')
  expect(main.sentTo('query-local-logs').map(([query]) => query)).toEqual([
    { page: 1, pageSize: 20, level: 'info' },
    { page: 1, pageSize: 20, level: 'warn' },
    { page: 1, pageSize: 20 },
  ])
})

test('a line tells what is known, in words where there are words', () => {
  expect(getActionText('clear_records')).toBe('清空记录')
  expect(getActionText('update_flow')).toBe('update_flow')
  expect(getMessageTypeText(' something new. ')).toBe('something new')
  expect(getMessageTypeText(17 as never)).toBe('17')
  expect(formatLocalTs('2027-03-01T09:36:42.123Z')).toBe('2027-03-01 09:36:42')
  const printer = '前台'
  expect(
    [
      { printer, detail: '缺纸' },
      { printer: '—', detail: '', message: '缺纸' },
      { printer },
      {},
    ].map(formatDetail),
  ).toEqual(['打印机:前台 — 缺纸', '缺纸', '前台', ''])
})

test('a column follows pointer and arrow keys, and never gets too narrow', () => {
  document.body.innerHTML = `<table class="data-tbl"><thead><tr>
    <th><i class="resize-handle" tabindex="0"></i></th><th></th></tr></thead></table>`
  const [cell] = document.querySelectorAll('th') as unknown as [HTMLElement]
  cell.getBoundingClientRect = () => ({ width: 120 }) as DOMRect
  const remove = installColumnResize()
  expect(installColumnResize()).toBe(remove)
  const handle = cell.firstElementChild as Element
  const point = (type: string, clientX: number) =>
    handle.dispatchEvent(new PointerEvent(type, { clientX, button: 0, bubbles: true }))
  point('pointerdown', 500)
  point('pointermove', 300)
  expect([cell.style.width, document.body.style.cursor]).toEqual([
    `${MIN_COLUMN_WIDTH}px`,
    'col-resize',
  ])
  point('pointerup', 300)
  point('pointermove', 900)
  expect([cell.style.width, document.body.style.cursor]).toEqual([`${MIN_COLUMN_WIDTH}px`, ''])
  handle.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true }))
  expect(cell.style.width).toBe('136px')
  remove()
  point('pointerdown', 0)
  expect(document.body.style.cursor).toBe('')
})

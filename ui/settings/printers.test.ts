/*
 * Tests the printer tab, the creation of a document printer, the printer form and the photo sizes
 * on a page with a simulated cloud and main process. A test sets the cloud's reply by path, acts,
 * and then compares what is shown with the requests that were recorded. The page is built anew
 * before each test, and confirmations answer yes unless a test decides otherwise. A tab that
 * openTab mounts is left again after the test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { MobilePrinter } from '../../src/shared/records/cloud'
import type { QueueReply } from '../../src/shared/records/queue-replies'
import { getMobilePrinterList } from '../api/printers'
import * as feedback from '../feedback'
import { t } from '../i18n'
import { usePrintQueueStore } from '../stores/print-queue'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { addDocumentPrinter } from './add-document-printer'
import { sizeOptions } from './photo-printer-options'
import { useMobilePrinterForm } from './useMobilePrinterForm'
import { type PrinterKind, usePrinterTab } from './usePrinterTab'

const LIST = '/print/printer/init-mobile-printer-list'
const ids = { terminal_id: '3001', tenant_id: '1001', store_id: '2001' }
const confirmed = vi.spyOn(feedback, 'confirmed')
const warning = vi.spyOn(feedback.toast, 'warning')

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
/**
 * Does nothing until openTab replaces it, so that tests without a tab can end the same way.
 */
let leave = () => {}
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
  confirmed.mockReset().mockResolvedValue(true)
  warning.mockReset()
  leave = () => {}
})
// The arrow looks leave up when the test ends; passing leave itself would register the empty
// function from the start.
afterEach(() => leave())

const activate = vi.fn(async (_change: object): Promise<unknown> => undefined)
const remove = vi.fn(async (_id: unknown): Promise<unknown> => undefined)

/**
 * The inputs are reactive, so a test can move the terminal to another store by replacing
 * businessIds while the tab is mounted.
 */
function openTab(businessIds = { ...ids }) {
  activate.mockClear()
  remove.mockClear()
  const inputs = reactive({ businessIds, systemPrinters: [] })
  // Answers 'settings.tip' for whichever text the tab asks, which saves listing them here.
  const texts = new Proxy({}, { get: () => 'settings.tip' }) as PrinterKind<MobilePrinter>['texts']
  const tab = inComponent(() =>
    usePrinterTab<MobilePrinter>(inputs, {
      list: getMobilePrinterList,
      activate,
      remove,
      texts,
      deletionFailure: String,
    }),
  )
  leave = tab.leave
  return { tab: tab.result, inputs }
}

test('the list waits for the ids of the terminal; until it is there nobody is told that there are no printers', async () => {
  cloud.replies[LIST] = { status: 500 }
  const { tab, inputs } = openTab({ terminal_id: '', tenant_id: '', store_id: '' })
  // With empty ids no request may go out, so the failing reply set above has no effect yet.
  expect([tab.content.value, cloud.asked]).toEqual(['unread', []])
  inputs.businessIds = ids
  await vi.waitFor(() => expect(tab.content.value).toBe('failed'))
  cloud.replies[LIST] = { data: [] }
  await tab.retry()
  expect(tab.content.value).toBe('none')
  expect(cloud.bodiesOf(LIST)).toEqual([ids, ids])

  // The administration adds one while the window is in the tray.
  cloud.replies[LIST] = { data: [{ id: 7, name: 'Laser' }] }
  window.dispatchEvent(new Event('focus'))
  await vi.waitFor(() => expect(tab.content.value).toBe('rows'))
  // The terminal has moved to another store, whose list does not come.
  const late = tab.load()
  cloud.replies[LIST] = { status: 500 }
  inputs.businessIds = { ...ids, store_id: '2002' }
  // This load was asked for store 2001, and the ids have changed to store 2002 since, so it has to
  // report false.
  expect(await late).toBe(false)
  await vi.waitFor(() => expect(tab.content.value).toBe('failed'))
  leave()
  window.dispatchEvent(new Event('focus'))
  // The five are the failure, the retry, the first focus, the late load and the one for store
  // 2002. The focus after leave adds none.
  expect(cloud.bodiesOf(LIST)).toHaveLength(5)
})

test('a printer is switched off when that is confirmed, by whichever id its record has', async () => {
  cloud.replies[LIST] = { data: [{ printer_id: 7, name: 'Laser', is_active: 1 }] }
  const { tab } = openTab()
  await vi.waitFor(() => expect(tab.content.value).toBe('rows'))
  // Looked up at each use, because a reload may put another record in the list.
  const laser = () => tab.printers.value[0] as MobilePrinter
  // Only the next confirmation is declined; the later ones fall back to yes.
  confirmed.mockResolvedValueOnce(false)
  await tab.toggle(laser(), false)
  expect([laser().is_active, activate.mock.calls]).toEqual([true, []])

  // Asked for before the switch, this answer still has the printer on.
  const late = tab.load()
  await tab.toggle(laser(), false)
  await late
  expect(activate.mock.calls).toEqual([[{ id: 7, is_active: false }]])
  expect(laser().is_active).toBe(false)

  cloud.replies[LIST] = { data: [] }
  await tab.remove(laser())
  expect([remove.mock.calls, tab.content.value]).toEqual([[[7]], 'none'])
})

const printer = { ...ids, name: 'Laser', alias: 'Front' }
/**
 * Holds the id at data.data.id, where addDocumentPrinter looks for it.
 */
const made = { success: true, data: { data: { id: 5 } } }
const started: QueueReply = { success: true }

test.each([
  { name: 'yes', isQueueStarted: true, isPaused: false },
  { name: 'no', answer: false },
  { name: 'yes, but it is not the first', isFirst: false },
  { name: 'yes, but the creation is refused', reply: { success: false }, fails: true },
  { name: 'yes, but no record is named', reply: { success: true, data: {} }, fails: true },
  { name: 'yes, but the queue refuses', queue: { success: false }, isQueueStarted: true },
])('the queue starts with the first printer: $name', async (given) => {
  // A row names only what differs from the plain case: yes, first printer, record made, queue
  // started. What it leaves out of the expectations means no queue, still paused and no failure.
  const { answer = true, isFirst = true, reply = made, queue = started, ...expected } = given
  const { isQueueStarted = false, isPaused = true, fails = false } = expected
  // Starts out paused, so that isPaused can only turn false through the resumed queue.
  usePrintQueueStore().setPauseState(true)
  confirmed.mockResolvedValue(answer)
  cloud.replies['/print/printer/create'] = reply
  main.instead('resume-auto-print-queue', { value: queue })
  const outcome = await addDocumentPrinter(printer, isFirst).then(
    () => 'added',
    () => 'failed',
  )
  expect(outcome).toBe(fails ? 'failed' : 'added')
  expect(confirmed).toHaveBeenCalledTimes(isFirst ? 1 : 0)
  // The queue is started without being awaited, so its effects may come after the outcome.
  await vi.waitFor(() => {
    expect(main.sentTo('resume-auto-print-queue')).toHaveLength(isQueueStarted ? 1 : 0)
    expect(usePrintQueueStore().isPaused).toBe(isPaused)
    // A warning is due only if the queue was asked for and is still paused, as in the row where it
    // refuses.
    const told = isQueueStarted && isPaused ? [[t('settings.autoQueueStartFailed')]] : []
    expect(warning.mock.calls).toEqual(told)
  })
})

test('the form of a document printer takes over what its record says, and the papers that the cloud names', async () => {
  const { form, fill, loadOptions, colourOptions, paperOptions } = useMobilePrinterForm()
  const record = { name: 'Laser', alias: '', type: 'cs', paper_code: 'A4, ,16K', is_active: 0 }
  fill(record)
  // The empty alias gives way to the name, the blank part of 'A4, ,16K' is dropped, and 0 becomes
  // false.
  expect(form).toMatchObject({ alias: 'Laser', papers: ['A4', '16K'], is_active: false })
  cloud.replies['/print/printer/init-config'] = 'unreachable'
  await loadOptions()
  // Without an answer from the cloud the form still offers these four papers.
  expect(paperOptions()).toEqual(['A3', 'A4', 'B4', 'B5'])
  const papers = [{ paper_code: 'A4', paper_name: 'A4 纸' }, { paper_code: 'A5' }, 'B5']
  cloud.replies['/print/printer/init-config'] = { data: { papers, printer_types: { hb: '黑' } } }
  await loadOptions()
  expect([paperOptions(), colourOptions()]).toEqual([['A4 纸', 'A5', 'B5'], { hb: '黑' }])
  // The record's own papers follow those of the cloud, A4 too, although the cloud's list shows it
  // as 'A4 纸'.
  expect(paperOptions(record)).toEqual(['A4 纸', 'A5', 'B5', 'A4', '16K'])
})

test.each([
  [
    [5, '6'],
    ['5寸', '6寸'],
  ],
  [
    [
      { value: 5, label: 'small' },
      { value: 6, label: 'large' },
    ],
    ['small', 'large'],
  ],
  [{ 6: '6 inch', 5: '5 inch' }, ['5 inch', '6 inch']],
  [null, []],
  ['6', []],
])('photo sizes come as %j', (sizes, labels) => {
  const options = sizeOptions(sizes as Parameters<typeof sizeOptions>[0])
  // Values are text whether the cloud sent 5, '6' or an object: index 0 expects '5', index 1 '6'.
  // The labels by size write 6 first, yet JavaScript lists integer-like keys in ascending order,
  // so 5 still leads.
  expect(options).toEqual(labels.map((label, index) => ({ value: String(5 + index), label })))
})

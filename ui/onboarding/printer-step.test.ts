/*
 * Tests the two halves of the printer step together: choosing among the printers Windows lists,
 * and saving the chosen one to the cloud. The selection is passed to the configuration, whose form
 * follows it, and both report the end of the step through the same callback. Fake timers drive the
 * repeated reading of the printer list, so the tests decide when a read begins and ends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { keepRecord } from '../browser-storage'
import { t } from '../i18n'
import { hearToasts } from '../test-tools/hear-toasts'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { usePrinterConfig } from './usePrinterConfig'
import { usePrinterSelect } from './usePrinterSelect'

const DOCUMENTS = '/print/printer/init-mobile-printer-list'

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
let toasts: string[]
beforeEach(async () => {
  // Set before the page is opened, so that the timer of the printer reads is a fake one.
  vi.useFakeTimers()
  ;({ main, cloud } = await setUpPage())
  toasts = hearToasts()
  keepRecord('terminalInfo', { terminal_id: 31, tenant_id: 12, store_id: 22 })
  // The store has both printers on record, but Old is active and Laser is not. The tests below can
  // pick Laser, while Old is refused as already added.
  cloud.replies[DOCUMENTS] = {
    data: [
      { id: 1, name: 'Old', is_active: 1 },
      { id: 3, name: 'Laser', is_active: 0 },
    ],
  }
})
afterEach(() => void vi.useRealTimers())

/**
 * Replaces the whole list that the main process answers with; printers that are not named are
 * gone.
 */
const install = (...names: string[]) =>
  main.instead('get-real-printer-list', {
    value: names.map((name) => ({ name, displayName: name, isDefault: false })),
  })
/**
 * Long enough for the next read of the printer list to start.
 */
const next = () => vi.advanceTimersByTimeAsync(3000)

/**
 * Both callbacks are the same mock, so its call count tells that the step ended, whether by
 * skipping or by saving.
 */
async function open(fromLogin = true) {
  const ended = vi.fn()
  const { result, leave } = inComponent(() => {
    const printerSelect = usePrinterSelect(ended)
    const options = { printerSelect, fromLogin: () => fromLogin, onSaved: ended }
    return { select: printerSelect, config: usePrinterConfig(options) }
  })
  // Lets the first reads settle without moving the clock. The printers found then are the baseline
  // and are not announced as new.
  await vi.advanceTimersByTimeAsync(0)
  return { ...result, leave, ended }
}

test('new printers are told by their names, wherever Windows lists them', async () => {
  install('Laser', 'Photo')
  const { select, leave } = await open()
  expect([select.systemPrinters.value.length, toasts]).toEqual([2, []])
  // Old and B join at the front, so a comparison by position or by length would name the wrong
  // ones. By name exactly these two are new.
  install('Old', 'B', 'Photo', 'Laser')
  await next()
  expect(toasts).toEqual([`success: ${t('onboarding.newPrintersDetected', { count: 2 })}`])
  expect([...select.newPrinterNames.value]).toEqual(['Old', 'B'])
  // The store knows the other one already.
  expect(select.selectedPrinter.value).toBe('B')

  // Fewer printers shorten the list but raise no toast: the count of toasts stays at 1.
  install('Photo')
  await next()
  expect([select.systemPrinters.value.length, toasts.length]).toEqual([1, 1])
  leave()
  // After leaving, the number of requests must stand still, or the reading would go on behind
  // later pages.
  const asked = main.sentTo('get-real-printer-list').length
  await next()
  expect(main.sentTo('get-real-printer-list')).toHaveLength(asked)
})

test('a read that ends after "Next" changes nothing', async () => {
  install('Laser')
  const { select } = await open()
  select.selectPrinter({ name: 'Laser', displayName: '', isDefault: false })
  const value = ['Laser', 'B'].map((name) => ({ name, displayName: name, isDefault: false }))
  // The answer takes a second, so the read that starts within the next three seconds is still open
  // when handleNext() runs. Its new printer B must then neither be selected nor listed nor
  // announced.
  main.instead('get-real-printer-list', { value, after: 1000 })
  await next()
  select.handleNext()
  await next()
  expect([select.selectedPrinter.value, select.systemPrinters.value.length, toasts]).toEqual([
    'Laser',
    1,
    [],
  ])
})

test('a store with printers needs no other; one of them is not added twice', async () => {
  const { select, ended } = await open()
  select.selectPrinter({ name: 'Old', displayName: '', isDefault: false })
  expect([select.selectedPrinter.value, toasts]).toEqual([
    '',
    [`warning: ${t('message.printerAlreadyAdded')}`],
  ])
  // With nothing selected, going on ends the step at once, since the store already has a printer.
  // The stage stays at 'select'.
  select.handleNext()
  expect([select.stage.value, ended.mock.calls.length]).toEqual(['select', 1])
})

test.each([
  [true, '/print/printer/create-guest'],
  [false, '/print/printer/create'],
])(
  'the record that was made counts, whatever comes after it (guest: %s)',
  async (isGuest, path) => {
    const { select, config, ended } = await open(isGuest)
    select.selectPrinter({ name: 'Laser', displayName: '', isDefault: false })
    // The form takes over the selected printer's name on the next tick, not at once.
    await nextTick()
    expect(config.printerForm.alias).toBe('Laser')
    // An emptied alias falls back to the printer's name: the request below carries Laser for both.
    config.printerForm.alias = ''
    await config.handleSave()
    expect([ended.mock.calls.length, toasts]).toEqual([
      0,
      [`warning: ${t('onboarding.paperRequired')}`],
    ])

    config.printerForm.papers = ['A4', 'A3']
    // A refusal shows the cloud's own message and leaves the step open, so the same form can be
    // saved again.
    cloud.replies[path] = { success: false, message: '打印机太多' }
    await config.handleSave()
    expect([ended.mock.calls.length, toasts.at(-1)]).toEqual([0, 'error: 打印机太多'])

    cloud.replies[path] = { success: true }
    // The record exists once the create request succeeds. A failure to read the file configuration
    // afterwards must not turn that into an error.
    cloud.replies['/print/file-config/get-config'] = 'unreachable'
    await config.handleSave()
    expect([ended.mock.calls.length, toasts.at(-1)]).toEqual([
      1,
      `success: ${t('onboarding.printerAddedSuccess')}`,
    ])
    // The papers are joined in the order they were picked, and the three ids come from the kept
    // terminalInfo.
    expect(cloud.bodiesOf(path).at(-1)).toEqual({
      name: 'Laser',
      alias: 'Laser',
      type: 'hb',
      print_mode: 'dm',
      paper_code: 'A4,A3',
      is_active: true,
      terminal_id: 31,
      tenant_id: 12,
      store_id: 22,
    })
  },
)

// With no answer, or a gateway timeout, the record may or may not have been made. The next save
// therefore reads the store's list first and creates nothing while that list cannot be read.
test.each(['unreachable', { status: 504 }] as const)(
  'a record whose answer got lost (%j) is not made twice',
  async (lost) => {
    const { select, config, ended } = await open()
    select.selectPrinter({ name: 'Laser', displayName: '', isDefault: false })
    config.printerForm.papers = ['A4']
    cloud.replies['/print/printer/create-guest'] = lost
    await config.handleSave()
    // Whether it is there can be read from the store's list alone.
    cloud.replies[DOCUMENTS] = 'unreachable'
    await config.handleSave()
    expect(toasts).toEqual([expect.stringMatching(/^error/), `error: ${t('common.networkError')}`])
    expect(ended).not.toHaveBeenCalled()

    // The list now shows Laser under the new id 2, so saving ends the step although only one
    // create request was ever sent.
    cloud.replies[DOCUMENTS] = { data: [{ id: 2, name: 'Laser' }] }
    await config.handleSave()
    expect(ended).toHaveBeenCalledOnce()
    expect(cloud.bodiesOf('/print/printer/create-guest')).toHaveLength(1)
  },
)

test('once the login has ended, the record is made as a guest’s', async () => {
  const { select, config, ended } = await open(false)
  select.selectPrinter({ name: 'Laser', displayName: '', isDefault: false })
  config.printerForm.papers = ['A4']
  // The 401 fails this save, but the next one goes to the guest's address. fromLogin still answers
  // false here, so the switch comes from the ended login and not from the option.
  cloud.replies['/print/printer/create'] = { status: 401 }
  await config.handleSave()
  expect(ended).not.toHaveBeenCalled()
  await config.handleSave()
  expect(ended).toHaveBeenCalledOnce()
  expect(cloud.bodiesOf('/print/printer/create-guest')).toHaveLength(1)
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { keepText, keptText } from '../browser-storage'
import { toast } from '../feedback'
import { t } from '../i18n'
import { useBusinessHoursStore } from '../stores/business-hours'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { DEVICE } from '../test-tools/usual-answers'
import { useSettingsPage } from './useSettingsPage'

const CONFIG = '/print/file-config/get-config'
const HOUR = 3_600_000
const config = { terminal_id: 3001, tenant_id: 1001, store_id: 2001 }
const info = vi.spyOn(toast, 'info')

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
let page: ReturnType<typeof inComponent<ReturnType<typeof useSettingsPage>>>
const open = () => {
  page = inComponent(useSettingsPage)
  return page.result
}
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
  keepText('access_token', 'token')
  cloud.replies[CONFIG] = { data: config }
  info.mockReset()
})
afterEach(() => {
  page.leave()
  vi.useRealTimers()
})

test('building and first showing load the configuration side by side', async () => {
  main.instead('get-update-mark', { value: { version: '1.6.0' } as never })
  const { terminal, installedPrinters, update } = open()
  await vi.waitFor(() => expect(terminal.count).toBe(2))
  expect(terminal).toMatchObject({
    deviceId: DEVICE,
    ids: { terminal_id: '3001', tenant_id: '1001', store_id: '2001' },
    snapshot: config,
  })
  expect(keptText('device_unique_id')).toBe(DEVICE)
  expect(main.sentTo('get-device-info')).toHaveLength(2)
  expect(installedPrinters.value).toHaveLength(2)
  expect(update).toEqual({ isWaiting: true, version: '1.6.0' })

  page.leave()
  main.tell('update-mark-shown', { version: '1.7.0', channel: 'production' } as never)
  expect(update.version).toBe('1.6.0')
})

test('without a device id nothing is asked of the cloud, until a later attempt has one', async () => {
  main.instead('get-device-info', { error: 'no id' })
  const { terminal, reload } = open()
  await vi.waitFor(() => expect(terminal.hasFailed).toBe(true))
  await reload()
  expect(cloud.asked).toEqual([])
  main.instead('get-device-info')
  await reload()
  expect(terminal).toMatchObject({ count: 1, hasFailed: false })
})

test('a configuration older than the one shown is dropped, and a failed load changes nothing', async () => {
  const { terminal, reload } = open()
  await vi.waitFor(() => expect(terminal.count).toBe(2))
  const usual = cloud.fetch
  let answerLate = () => {}
  vi.stubGlobal('fetch', async (...request: Parameters<typeof usual>) => {
    const reply = await usual(...request)
    await new Promise<void>((resolve) => {
      answerLate = resolve
    })
    return reply
  })
  const early = reload()
  await vi.waitFor(() => expect(cloud.bodiesOf(CONFIG)).toHaveLength(3))
  vi.stubGlobal('fetch', usual)
  cloud.replies[CONFIG] = { data: { ...config, store_name: 'new' } }
  await reload()
  answerLate()
  await early
  cloud.replies[CONFIG] = { status: 500 }
  await reload()
  expect(terminal).toMatchObject({ count: 3, snapshot: { store_name: 'new' }, hasFailed: true })
})

async function openedStore() {
  const { terminal, reload } = open()
  await vi.waitFor(() => expect(terminal.count).toBe(2))
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-03-01T12:00:00') })
  return { terminal, reload }
}
const tell = (business_hours_mode?: number, reason = '') =>
  main.tell('store-status-changed', { is_open: false, business_hours_mode, reason })
const logged = () => main.sentTo('write-local-log').map(([entry]) => entry)
const toldTexts = () => info.mock.calls.map(([text]) => text)
const change = (state: 'open' | 'closed', reason = '') =>
  t('settings.storeStatusChangedMsg', {
    state: t(state === 'open' ? 'settings.storeOpenStatus' : 'settings.storeClosedStatus'),
    reason,
  })

test('each change of the store is logged, and told once a day for each direction', async () => {
  await openedStore()
  tell()
  expect(logged()).toEqual([])
  tell(3, '盘点')
  tell(1)
  vi.advanceTimersByTime(HOUR)
  tell(3)
  tell(3)
  expect(logged()).toHaveLength(3)
  expect(logged()[0]).toEqual({
    action: 'STORE_STATUS_CHANGED',
    detail: t('settings.storeStatusChangeLog', {
      state: t('settings.notAcceptingOrders'),
      reason: '盘点',
    }),
  })
  expect(toldTexts()).toEqual([change('closed', '盘点'), change('open')])

  vi.advanceTimersByTime(23 * HOUR - 1)
  tell(1)
  tell(3)
  expect(toldTexts()).toHaveLength(2)
  vi.advanceTimersByTime(1)
  tell(1)
  expect(toldTexts()).toHaveLength(3)

  // The PC's clock was a year ahead.
  vi.setSystemTime(new Date('2026-03-01T12:00:00'))
  tell(3)
  tell(1)
  expect(toldTexts()).toHaveLength(5)
  keepText('store_status_last_notify_time', 'damaged')
  tell(3)
  tell(1)
  expect(toldTexts()).toHaveLength(7)
  expect(keptText('store_status_last_notify_time')).toBe('damaged')
})

test('an answer that was under way when the order server told the hours does not bring back the old ones', async () => {
  const { terminal, reload } = await openedStore()
  cloud.replies[CONFIG] = () => {
    tell(3)
    return { data: { ...config, business_hours_mode: 1 } }
  }
  await reload()
  expect(terminal.snapshot?.business_hours_mode).toBe(3)
  expect(useBusinessHoursStore().isStoreOpenNow()).toBe(false)
  cloud.replies[CONFIG] = { data: { ...config, business_hours_mode: 1 } }
  await reload()
  expect(terminal.snapshot?.business_hours_mode).toBe(1)
})

import { beforeEach, expect, test } from 'vitest'
import { keepRecord, keptRecord } from '../browser-storage'
import { setUpPage } from '../test-tools/test-page'
import { DEVICE } from '../test-tools/usual-answers'
import { usePrinterStore } from './printer'

const CONFIG = '/print/file-config/get-config'
const DOCUMENTS = '/print/printer/init-mobile-printer-list'
const PHOTOS = '/print/photo-print/init-photo-printer-list'
const ids = { terminal_id: 3001, tenant_id: 1001, store_id: 2001 }
const idTexts = { terminal_id: '3001', tenant_id: '1001', store_id: '2001' }

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
let store: ReturnType<typeof usePrinterStore>
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
  store = usePrinterStore()
  cloud.replies[CONFIG] = { data: ids }
  cloud.replies[DOCUMENTS] = { data: [{ id: 1, name: 'Laser', type: 'cs' }] }
  cloud.replies[PHOTOS] = { data: [{ id: 2, name: 'Photo' }] }
})

test('all who ask during a run share it, and the printers are told apart by what they print', async () => {
  const [one, other] = await Promise.all([store.fetchPrinters(), store.fetchPrinters()])
  expect(one).toEqual([
    { id: 1, name: 'Laser', type: 'mobile' },
    { id: 2, name: 'Photo', type: 'photo' },
  ])
  expect(other).toBe(one)
  expect([store.mobilePrinters, store.photoPrinters]).toEqual([[one[0]], [one[1]]])
  expect(cloud.asked.map(({ path }) => path)).toEqual([CONFIG, DOCUMENTS, PHOTOS])
  expect(cloud.bodiesOf(PHOTOS)).toEqual([idTexts])
  expect(keptRecord('terminalInfo')).toEqual({ ...idTexts, device_unique_id: DEVICE })

  await store.fetchPrinters()
  expect(cloud.bodiesOf(DOCUMENTS)).toHaveLength(2)
  expect(store.isLoading).toBe(false)
})

test.each([
  ['the cloud does not know it', { success: false, message: '终端记录不存在' }, []],
  ['it belongs to no store', { data: { terminal_id: 3001, tenant_id: 1001 } }, []],
  ['its configuration has no answer', 'unreachable' as const, 'failed'],
  ['its configuration is refused', { status: 500 }, 'failed'],
])('a terminal has no printers, or they cannot be read: %s', async (_, reply, result) => {
  await store.fetchPrinters()
  const before = store.printers
  cloud.replies[CONFIG] = reply
  expect(await store.fetchPrinters().catch(() => 'failed')).toEqual(result)
  expect(store.printers).toEqual(result === 'failed' ? before : [])
  expect(cloud.bodiesOf(DOCUMENTS)).toHaveLength(1)
})

test('a printer whose name is a number has it as a text, and what is no list has no printers', async () => {
  cloud.replies[DOCUMENTS] = { data: [{ id: 1, name: 80, alias: 1 }] }
  cloud.replies[PHOTOS] = { data: { error: 'none' } }
  expect(await store.fetchPrinters()).toEqual([{ id: 1, name: '80', alias: '1', type: 'mobile' }])
})

test('when one list is refused, the printers stay', async () => {
  await store.fetchPrinters()
  cloud.replies[DOCUMENTS] = { data: [] }
  cloud.replies[PHOTOS] = { status: 500 }
  await expect(store.fetchPrinters()).rejects.toThrow()
  expect(store.printers).toHaveLength(2)
})

test('the id of the last time serves while the main process has none; without any nobody is asked', async () => {
  main.instead('get-device-info', { error: 'no id' })
  expect(await store.fetchPrinters()).toEqual([])
  expect(cloud.asked).toEqual([])
  keepRecord('terminalInfo', { ...idTexts, device_unique_id: 'known' })
  expect(await store.fetchPrinters()).toHaveLength(2)
  expect(cloud.bodiesOf(CONFIG)).toEqual([{ device_unique_id: 'known' }])
})

test('what the patrol finds offline is followed by events', async () => {
  const offline = (reason: string, offlineAt: unknown = expect.any(Number)) =>
    ({ offline: true, reason, offlineAt }) as { offline: true; reason: string; offlineAt: number }
  main.instead('get-printer-offline-state', {
    value: { success: true, data: { 1: offline('no paper', 5) } },
  })
  store.setupOfflineStateListener()
  store.setupOfflineStateListener()
  await store.fetchOfflineState()
  expect([store.isPrinterOffline(1), store.isPrinterOffline('1')]).toEqual([true, true])

  const tell = (printerId: number, isOffline: boolean, reason = '') =>
    main.tell('printer-offline-state-changed', { printerId, isOffline, reason })
  tell(2, true, 'unplugged')
  tell(1, true, 'door open')
  expect(store.offlineState).toEqual({ 1: offline('door open'), 2: offline('unplugged') })
  tell(1, false)
  tell(7, false)
  expect(store.offlineState).toEqual({ 2: offline('unplugged') })
  main.instead('get-printer-offline-state', { error: 'away' })
  await store.fetchOfflineState()
  expect(store.isPrinterOffline(2)).toBe(true)
})

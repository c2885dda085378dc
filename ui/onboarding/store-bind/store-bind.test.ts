/*
 * Tests the wizard's store step: choosing one of a company's stores, or opening a new one from the
 * same page. The stores come from the cloud or from the earlier phone check, and the choice lives
 * in the onboarding store, where both halves write it. Confirmation dialogs are answered by a
 * switch, so a test can refuse or agree. Late, missing and lost answers are played through because
 * they could bind the wrong store or open one twice.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { useActionGroup } from '../../actions'
import { useOnboardingStore } from '../../stores/onboarding'
import { inComponent } from '../../test-tools/in-component'
import { setUpPage } from '../../test-tools/test-page'
import StoreSelectPanel from './StoreSelectPanel.vue'
import { useCreateStoreFromBind } from './useCreateStoreFromBind'
import { useStoreBind } from './useStoreBind'

/**
 * vi.mock is moved above the imports, so the value its factory uses has to be hoisted with it.
 */
const answer = vi.hoisted(() => ({ isYes: true }))
// Only the question is replaced; toasts and the rest of the module stay real. The switch is read
// at each call, so a test can change it midway.
vi.mock('../../feedback', async (original) => ({
  ...(await original<object>()),
  confirmed: async () => answer.isYes,
}))

const STORES = '/auth/tenant/get-stores'
const OPEN = '/auth/tenant/open-store'

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
beforeEach(async () => {
  ;({ cloud } = await setUpPage())
  answer.isYes = true
  // The company's id is the number 7 here but the text '7' in the list. Its domain is still found
  // below, so the two are matched across types.
  Object.assign(useOnboardingStore().tenantConfirmData, {
    selectedTenantId: 7,
    selectedTenantName: '青石',
    phone: '13800000000',
    smsCode: '135790',
    userType: 'zombie',
    userId: 5,
    tenants: [{ tenant_id: '7', domain: 'qingshi' }],
  })
})

const ok = (data: object) => ({ success: true, data })
/**
 * Numbers the stores from 1 and gives the ids as text, as in { tenant_store_id: '1' }; the step is
 * expected to turn them into numbers.
 */
const listOf = (...names: string[]) =>
  ok({ stores: names.map((store_name, nth) => ({ tenant_store_id: `${nth + 1}`, store_name })) })

const openBind = () => {
  const onBound = vi.fn()
  const onFillCreateName = vi.fn()
  const { result } = inComponent(() =>
    useStoreBind(useActionGroup(), { onBound, onFillCreateName }),
  )
  return { ...result, onBound, onFillCreateName }
}

test('the only store is chosen at once, and bound when the merchant agrees', async () => {
  const { storeBindData } = useOnboardingStore()
  const page = openBind()
  cloud.replies[STORES] = listOf('大学路店')
  await page.resetBindData()
  expect(storeBindData).toMatchObject({ selectedStoreId: 1, selectedStoreName: '大学路店' })
  answer.isYes = false
  await page.bind.run()
  // A refusal must leave no trace: no callback and an empty browser storage, though the store
  // stays selected for the next try.
  expect([page.onBound.mock.calls.length, localStorage.length]).toEqual([0, 0])
  answer.isYes = true
  await page.bind.run()
  expect(page.onBound).toHaveBeenCalledOnce()
  expect(localStorage.getItem('onboarding_store_info')).toContain('"store_id":1')
})

// A name of null or 2024 would break code that calls text methods on it. The search for '20' has
// to pass over the first and find the second.
test('a store without a name, or named by a number, can be found and chosen', async () => {
  cloud.replies[STORES] = ok({
    stores: [
      { store_id: 1, store_name: null },
      { store_id: 2, store_name: 2024 },
    ],
  })
  const page = openBind()
  await page.resetBindData()
  const place = document.createElement('div')
  const panel = {
    active: true,
    stores: useOnboardingStore().storeBindData.stores,
    searchKeyword: '20',
    selectedStoreId: null,
  }
  // The real panel is mounted, because the search through the names shows only in what it renders.
  createApp(StoreSelectPanel, panel).mount(place)
  expect([...place.querySelectorAll('.name')].map((name) => name.textContent)).toEqual(['2024'])
})

// Two requests overlap: company 7 is asked first but answers last.
test('the stores of the company that was left come too late', async () => {
  const { storeBindData, tenantConfirmData } = useOnboardingStore()
  const page = openBind()
  let answerLate = () => {}
  const late = new Promise<void>((resolve) => {
    answerLate = resolve
  })
  // Holds back the answer for company 7 only, and names each store after the company it was asked
  // for.
  cloud.replies[STORES] = (async ({ tenant_id }: { tenant_id: number }) => {
    if (tenant_id === 7) await late
    return listOf(`of ${tenant_id}`, 'another')
  }) as never
  const first = page.loadTenantStores()
  // The change of company alone starts the second load; nothing calls it here.
  tenantConfirmData.selectedTenantId = 8
  await vi.waitUntil(() => storeBindData.stores.length > 0, { timeout: 60_000 })
  answerLate()
  await first
  // The late answer for company 7 must neither replace the stores of 8 nor leave the loading mark
  // set.
  expect(storeBindData.stores[0]?.store_name).toBe('of 8')
  expect(page.isLoadingStores.value).toBe(false)
})

test('an employee gets the stores of his check, and can open none', async () => {
  const { storeBindData, tenantConfirmData } = useOnboardingStore()
  tenantConfirmData.selectedTenantRole = 'emp'
  // His stores were already found by the phone check, so the list is taken from there and the
  // cloud is not asked at all.
  tenantConfirmData.selectedTenantStores = [{ store_id: 3, store_name: '车站店' }]
  const page = openBind()
  await page.resetBindData()
  // Has no effect for an employee: the tab stays at 'select', and it is the only one offered.
  page.switchTab('create')
  expect([storeBindData.selectedStoreId, page.activeTab.value]).toEqual([3, 'select'])
  expect(page.modeTabs.value).toHaveLength(1)
  expect(cloud.asked).toEqual([])
})

test('a list that does not come can be asked for again', async () => {
  const page = openBind()
  cloud.replies[STORES] = 'unreachable'
  await page.resetBindData()
  // The failure is kept as a state instead of being thrown, and the next successful load clears
  // it.
  expect(page.loadError.value).toBe(true)
  cloud.replies[STORES] = listOf('大学路店', '车站店')
  await page.loadTenantStores()
  expect(page.loadError.value).toBe(false)
  page.handleStoreClick(2)
  expect(page.selectedStoreName.value).toBe('车站店')
  // A second click on the selected store takes the choice back.
  page.handleStoreClick(2)
  expect(page.selectedStoreName.value).toBe('')
})

test('what was searched in vain becomes the name of a new store', async () => {
  const page = openBind()
  page.searchKeyword.value = ' 梧桐路店'
  page.handleCreateFromSearch()
  // The keyword is handed over as typed, with its leading space; trimming happens only when the
  // store is opened.
  expect(page.onFillCreateName).toHaveBeenCalledWith(' 梧桐路店')
  expect([page.activeTab.value, page.searchKeyword.value]).toEqual(['create', ' 梧桐路店'])
  // Returning to the list clears the search, which would otherwise still hide every store.
  page.switchTab('select')
  expect(page.searchKeyword.value).toBe('')
})

test('a store opened here is recorded with its administrator, but never the password', async () => {
  const onOpened = vi.fn()
  const { result: page } = inComponent(() => useCreateStoreFromBind(useActionGroup(), onOpened))
  page.newStoreName.value = ' 梧桐路店 '
  // A successful answer without a store id is treated as a failure: no creating page is shown and
  // nothing is kept.
  cloud.replies[OPEN] = ok({})
  await page.open.run()
  // Without the store's number there is nothing to go on with.
  expect([page.showStoreCreating.value, localStorage.length]).toEqual([false, 0])

  cloud.replies[OPEN] = ok({ store_id: '12', admin_password: '903175', access_token: 'token' })
  await page.open.run()
  // Index 1 is the second request, as the first attempt was sent too. The name goes out trimmed,
  // and the zombie type leads to 'reuse_erp' with the existing company 7.
  expect(cloud.bodiesOf(OPEN)[1]).toEqual({
    phone: '13800000000',
    sms_code: '135790',
    user_type: 'zombie',
    choice: 'reuse_erp',
    erp_tenant_id: 7,
    company: '青石',
    domain: 'qingshi',
    stores: [
      {
        store_name: '梧桐路店',
        product_id: 99,
        duration: 9999,
        unit: 'month',
        type: 'self-print',
        tenant_store_id: null,
      },
    ],
  })
  // The answer's '12' has become the number 12, and the company is the confirmed one because the
  // answer names none.
  expect(page.openStoreResult.value).toMatchObject({ tenantId: 7, storeIds: [12] })
  page.handleStoreCreatingReady()
  // The cloud sent no username. The expected 0007000C matches company 7 and store 12 written as
  // four hexadecimal digits each.
  expect(onOpened).toHaveBeenCalledWith({
    tenant_id: 7,
    tenant_name: '青石',
    store_id: 12,
    store_name: '梧桐路店',
    username: '0007000C',
    password: '903175',
  })
  // A new store does not know this terminal yet, so the device step is told to register it.
  expect(useOnboardingStore().storeBindData).toMatchObject({
    selectedStoreId: 12,
    needRegisterDevice: true,
  })
  // Searches the whole storage and not one record, so the password cannot slip in under another
  // key.
  const kept = JSON.stringify({ ...localStorage })
  expect(kept).toContain('0007000C')
  expect(kept).not.toContain('903175')
})

test('a store whose opening was not answered is looked for before it is opened once more', async () => {
  const bind = openBind()
  // chooseNamed links the two halves: the opening side uses it to look for a store of that name in
  // the list.
  const { result: page } = inComponent(() =>
    useCreateStoreFromBind(useActionGroup(), vi.fn(), bind.chooseNamed),
  )
  bind.searchKeyword.value = page.newStoreName.value = '梧桐路店'
  bind.switchTab('create', true)
  cloud.replies[OPEN] = 'unreachable'
  await page.open.run()
  // As long as the list cannot be read, nobody knows whether the first request succeeded. Opening
  // again could make a second store, so the count stays at 1.
  cloud.replies[STORES] = 'unreachable'
  await page.open.run()
  expect(cloud.bodiesOf(OPEN)).toHaveLength(1)

  // The store turns out to exist, so it is selected in the list and the page returns to that tab
  // without another opening.
  cloud.replies[STORES] = listOf('大学路店', '梧桐路店')
  await page.open.run()
  expect(cloud.bodiesOf(OPEN)).toHaveLength(1)
  expect([bind.activeTab.value, bind.selectedStoreName.value]).toEqual(['select', '梧桐路店'])

  // It is not there: then it is opened after all.
  cloud.replies[STORES] = listOf('大学路店')
  // Only a list that was read and lacks the name allows a second request, which then succeeds as
  // usual.
  cloud.replies[OPEN] = ok({ store_id: 12 })
  await page.open.run()
  expect(page.openStoreResult.value).toMatchObject({ storeIds: [12] })
})

/*
 * Tests the two forms in which a merchant names company and store, and the searchable field. The
 * form tests type or choose values, let the cloud answer whether a company name is free, and look
 * at the verdict, the complaint and the data handed on. Several of them change the text while a
 * question is still on its way, since an answer counts only for the name it was asked about. The
 * field is tested through its composable with fake timers and once as a mounted component.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp, nextTick, reactive } from 'vue'
import type { ErpTenant } from '../api/records'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import SearchableInput from './SearchableInput.vue'
import { useExistingUserForm } from './useExistingUserForm'
import { useNewUserForm } from './useNewUserForm'
import { useSearchableInput } from './useSearchableInput'

let cloud: Awaited<ReturnType<typeof setUpPage>>['cloud']
beforeEach(async () => {
  ;({ cloud } = await setUpPage())
})

const CHECK = '/auth/tenant/check-company'
const available = (isFree: boolean) => ({ success: true, data: { available: isFree } })

/**
 * Made to be ambiguous: one company's name begins the other's, two stores share a name, and the
 * second company has an empty object where the first has a list of stores.
 */
const tenants: ErpTenant[] = [
  {
    tenant_id: 7,
    fullname: '云杉(总部)',
    domain: 'yunshan',
    stores: [
      { tenant_store_id: 71, store_name: '云杉老街店' },
      { tenant_store_id: 72, store_name: '云杉图书馆店' },
      { tenant_store_id: 73, store_name: '云杉图书馆店' },
    ],
  },
  { tenant_id: 8, fullname: '云杉', domain: 'spruce', stores: {} },
]
/** A name of digits comes as a number. */
const byNumber = {
  tenant_id: 9,
  fullname: 1688,
  stores: [{ tenant_store_id: 91, store_name: 2024 }],
} as unknown as ErpTenant
/**
 * The pair that isQuickLogin looks for; with it the form fills itself in.
 */
const quick = { sourceDevice: 2, sourcePlace: 9 }

// Also counts the questions: an answer is reused for the same name, a failure is not.
test('a new company is opened only under a name that is free, however quick the click', async () => {
  const { result: page } = inComponent(() => useNewUserForm(() => ''))
  page.typeCompany('梧桐图文')
  // A good store name, so that only the company can make the form invalid.
  page.form.storeName = '梧桐路店'
  cloud.replies[CHECK] = available(false)
  // The field is left by the click on the button.
  const [, isValid] = await Promise.all([page.checkName(), page.validate()])
  expect([isValid, page.error.value]).toEqual([false, '该商家名称已被使用，请修改'])

  // Without an answer the form stays invalid, and the name is asked about again at the next try.
  cloud.replies[CHECK] = 'unreachable'
  page.typeCompany('梧桐快印')
  expect(await page.validate()).toBe(false)
  cloud.replies[CHECK] = available(true)
  expect(await page.validate()).toBe(true)
  expect(await page.validate()).toBe(true)
  const asked = cloud.bodiesOf(CHECK).map(({ company_name }) => company_name)
  // The first name was asked about once, although checkName and validate ran together. The second
  // was asked about twice: once in vain, once with an answer that the third validate reuses.
  expect(asked).toEqual(['梧桐图文', '梧桐快印', '梧桐快印'])
})

test('an answer about a name that was changed meanwhile says nothing', async () => {
  const { result: page } = inComponent(() => useNewUserForm(() => ''))
  page.typeCompany('梧桐图文')
  // The reply depends on the name in the request: the first name is taken, any other is free.
  cloud.replies[CHECK] = ({ company_name }) => available(company_name !== '梧桐图文')
  const checking = page.checkName()
  page.typeCompany('梧桐快印')
  await checking
  // The reply was a refusal, but of a name no longer in the field, so there is no complaint and
  // the check counts as over.
  expect([page.error.value, page.checking.value]).toEqual(['', false])

  page.form.storeName = '梧桐路店'
  // Now the other way round: the name asked about is free, but the field holds another one when
  // the answer comes, so the form must not pass.
  const opening = page.validate()
  page.typeCompany('梧桐图文')
  expect(await opening).toBe(false)
})

test('a locked company needs no question', async () => {
  // The function gives the fixed company name, which getFormData returns although nothing was
  // typed.
  const { result: page } = inComponent(() => useNewUserForm(() => '青石'))
  page.form.storeName = '梧桐路店'
  expect(await page.validate()).toBe(true)
  expect(page.getFormData()).toEqual({ companyName: '青石', storeName: '梧桐路店' })
  expect(cloud.bodiesOf(CHECK)).toEqual([])
})

// Rows with a merchant rely on what the form fills in by itself. The others start from the first
// company as chosen and then type over it, company first and store second.
test.each([
  {
    who: 'somebody who can log in with his phone finds company and store filled in',
    merchant: { ...quick, erpTenants: tenants.slice(0, 1) },
    data: { erpTenantId: 7, companyName: '云杉', subdomain: 'yunshan', selectedStores: [71] },
  },
  {
    who: 'companies and stores may be named by numbers',
    merchant: { ...quick, erpTenants: [byNumber] },
    data: { erpTenantId: 9, companyName: '1688', storeName: '2024', selectedStores: [91] },
  },
  {
    who: 'the typed name of a store means that store',
    store: ' 云杉图书馆店 ',
    data: { selectedStores: [72] },
  },
  { who: 'another name is a new store', store: '云杉码头店', data: { selectedStores: [] } },
  {
    who: 'a new company belongs to the first one of the merchant',
    company: '梧桐图文',
    data: { erpTenantId: 7, companyName: '梧桐图文', subdomain: '', selectedStores: [] },
  },
  {
    who: 'a company that is typed takes nothing over from the one chosen before',
    company: '云杉 ',
    data: { erpTenantId: 8, subdomain: 'spruce', selectedStores: [] },
  },
])('$who', async ({ merchant, company, store, data }) => {
  cloud.replies[CHECK] = available(true)
  const { result: page } = inComponent(() =>
    useExistingUserForm(merchant ?? { erpTenants: tenants }),
  )
  // Typing comes after the choice, so that a row shows what is kept of the chosen company and what
  // is dropped.
  if (!merchant) page.chooseCompany('云杉(总部)')
  if (company) page.typeCompany(company)
  if (store) page.form.storeName = store
  expect(await page.offered.validate()).toBe(true)
  expect(page.offered.getFormData()).toMatchObject(data)
})

test('of two stores with one name the chosen one stays chosen', () => {
  const { result: page } = inComponent(() => useExistingUserForm({ erpTenants: tenants }))
  page.chooseCompany('云杉(总部)')
  // The third option is store 73, the second of the two with the same name. Looking the text up
  // again would find 72, so the choice has to outlast the text being applied.
  page.chooseStore(page.storeOptions.value[2] as never)
  page.applyStoreText('云杉图书馆店')
  expect(page.offered.getFormData().selectedStores).toEqual([73])
})

test('a company of somebody else is refused, and a store needs a name of its own', async () => {
  const { result: page } = inComponent(() => useExistingUserForm({ erpTenants: tenants }))
  page.typeCompany('南山快印')
  page.form.storeName = '梧桐路店'
  cloud.replies[CHECK] = available(false)
  expect(await page.offered.validate()).toBe(false)
  expect(page.error.value).toBe('该商家名称已存在')
  // This company is the merchant's own, so the refusal that the cloud still gives is no obstacle;
  // the generic store name is.
  page.chooseCompany('云杉')
  page.form.storeName = '我的门店'
  expect(await page.offered.validate()).toBe(false)
})

test('a searchable field offers, completes and takes back', async () => {
  vi.useFakeTimers()
  const options = [
    { label: 'Alpha', value: 'a' },
    { label: 'Alphabet', value: 'b' },
  ]
  const field = reactive({
    modelValue: '',
    options,
    labelKey: 'label',
    valueKey: 'value',
    selectOnly: false,
  })
  const events = {
    update: (text: string) => {
      field.modelValue = text
    },
    select: vi.fn(),
    change: vi.fn(),
  }
  const { result: input } = inComponent(() => useSearchableInput(field, events))
  const press = (key: string) => input.press(new KeyboardEvent('keydown', { key }))

  // Fits both options, so the list opens and nothing is selected, although the text equals the
  // first label but for its case.
  input.type('alpha')
  expect([input.isListShown.value, events.select.mock.calls]).toEqual([true, []])
  // Fits one option only: it is selected, the text takes on the label's spelling and the list
  // closes.
  input.type('alphabet')
  expect([input.isListShown.value, input.text.value]).toEqual([false, 'Alphabet'])
  expect(events.select).toHaveBeenLastCalledWith(options[1])

  // A value from outside is replaced by its label, in the field and in the model; the ticks let
  // the change go in and come back.
  field.modelValue = 'a'
  await nextTick()
  await nextTick()
  expect([input.text.value, field.modelValue]).toEqual(['Alpha', 'Alpha'])

  input.type('')
  await nextTick()
  // The first press reaches the first option and the second press the next, which Enter then
  // takes.
  press('ArrowDown')
  press('ArrowDown')
  press('Enter')
  expect(events.select).toHaveBeenLastCalledWith(options[1])

  // With selectOnly a text that is no option does not last: on leaving, the field returns to the
  // last selected label.
  field.selectOnly = true
  input.type('beta')
  await nextTick()
  input.leave()
  // Leaving takes effect after 200 ms, so nothing may have changed at 199.
  vi.advanceTimersByTime(199)
  expect(events.change).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(events.change).toHaveBeenCalledWith('Alphabet')
  vi.useRealTimers()
})

test('what was typed into a searchable field can be cleared', async () => {
  const place = document.body.appendChild(document.createElement('div'))
  // Nobody writes the typed text back, so modelValue stays empty throughout and the button has to
  // clear the field without any change of the prop.
  const app = createApp(SearchableInput, { modelValue: '' })
  app.mount(place)
  const input = place.querySelector('input') as HTMLInputElement
  input.value = 'Alpha'
  input.dispatchEvent(new Event('input'))
  await nextTick()
  place.querySelector('button')?.click()
  await nextTick()
  expect(input.value).toBe('')
  app.unmount()
})

import { ElMessageBox } from 'element-plus'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { useActionGroup } from '../actions'
import { keepRecord, keptRecord } from '../browser-storage'
import { t } from '../i18n'
import { useOnboardingStore } from '../stores/onboarding'
import { usePrinterStore } from '../stores/printer'
import { hearToasts } from '../test-tools/hear-toasts'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useCompleteStep } from './useCompleteStep'
import { useTenantSelect } from './useTenantSelect'
import { useWizardEnd } from './useWizardEnd'
import { useWizardNavigation } from './useWizardNavigation'
import { useWizardPageState } from './useWizardPageState'
import { useWizardSkip } from './useWizardSkip'
import { alone } from './wizard-actions'

const router = vi.hoisted(() => ({
  replace: async () => {},
  currentRoute: { value: { fullPath: '/onboarding' } },
}))
vi.mock('vue-router', async (original) => ({
  ...(await original<object>()),
  useRouter: () => router,
}))

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
let toasts: string[]
let scope: ReturnType<typeof effectScope>
beforeEach(async () => {
  ;({ main, cloud } = await setUpPage())
  toasts = hearToasts()
  scope = effectScope()
})
afterEach(() => scope.stop())

test('back from the stores leads to the choice of the company, and from there to the phone', async () => {
  const store = useOnboardingStore()
  await store.setStep(4)
  // Mode and account went with the page that knew them.
  const { handlePrev, handleNext } = scope.run(useWizardNavigation) as ReturnType<
    typeof useWizardNavigation
  >
  expect(store.currentStep).toBe(0)
  handleNext()
  await store.setTenantConfirmSubStep('select')
  handleNext()
  await nextTick()
  expect([store.currentStep, store.tenantConfirmSubStep]).toEqual([2, 'verify'])
  await handlePrev()
  expect([store.currentStep, store.tenantConfirmSubStep]).toEqual([1, 'select'])
  await handlePrev()
  expect([store.currentStep, store.tenantConfirmSubStep]).toEqual([1, 'verify'])
  await handlePrev()
  expect(store.currentStep).toBe(1)
})

test('the company is chosen anew at each showing, and follows the list', async () => {
  const { tenantConfirmData } = useOnboardingStore()
  const company = (tenant_id: number | string, role = 'boss') => ({ tenant_id, role })
  tenantConfirmData.tenants = [company(1, 'emp'), company('2'), company(3)]
  tenantConfirmData.selectedTenantId = 3
  const select = scope.run(useTenantSelect) as ReturnType<typeof useTenantSelect>
  expect([select.tenants.value.length, tenantConfirmData.selectedTenantId]).toEqual([2, '2'])
  select.selectedTenantIndex.value = 1
  tenantConfirmData.tenants = [company(5), company('3')]
  await nextTick()
  expect(select.selectedTenantIndex.value).toBe(1)
  tenantConfirmData.tenants = [company(6)]
  await nextTick()
  expect(tenantConfirmData.selectedTenantId).toBe(6)
  tenantConfirmData.tenants = []
  await nextTick()
  expect([select.canConfirmTenant.value, tenantConfirmData.selectedTenantId]).toEqual([false, null])
})

test('a store that was opened here goes to the device step with its account', async () => {
  const { registerData, handleOpenStoreDirect } = useWizardPageState()
  const store = useOnboardingStore()
  const account = { username: '000C000M', password: '352614' }
  handleOpenStoreDirect({
    tenant_id: 12,
    tenant_name: '青石',
    store_id: 22,
    store_name: '车站店',
    ...account,
  })
  expect(store.currentStep).toBe(3)
  expect(registerData.value).toEqual({
    store_name: '车站店',
    company_name: '青石',
    ...account,
    fromLogin: false,
  })
  expect(store.storeBindData).toMatchObject({ selectedStoreId: 22, needRegisterDevice: true })
  expect(JSON.stringify({ ...localStorage })).not.toContain(account.password)
})

test('whoever leaves the stores out leaves no company behind that the login would go by', async () => {
  await useOnboardingStore().setStep(2)
  keepRecord('onboarding_tenant_info', { tenant_id: 11, tenant_name: '青石', phone: '138' })
  const question = vi.spyOn(ElMessageBox, 'confirm').mockResolvedValue('confirm' as never)
  onTestFinished(() => question.mockRestore())
  const end = vi.fn(async () => {})
  await useWizardSkip(() => true, end).handleSkipStep()
  expect(end).toHaveBeenCalledOnce()
  expect(keptRecord('onboarding_tenant_info')).toBeUndefined()
})

test('the queue starts when it is known that the store has a printer', async () => {
  cloud.replies['/print/file-config/get-config'] = {
    data: { terminal_id: 31, tenant_id: 12, store_id: 22 },
  }
  cloud.replies['/print/printer/init-mobile-printer-list'] = {
    data: [{ id: 1, name: 'Laser', alias: '前台', is_active: 1 }],
  }
  main.instead('resume-auto-print-queue', { value: { success: false, error: 'no' } })
  const done = vi.fn()
  const { result } = inComponent(() => useCompleteStep(done))
  expect([result.isReading.value, usePrinterStore().printers]).toEqual([true, []])
  await result.startUse()
  expect(main.sentTo('resume-auto-print-queue')).toHaveLength(1)
  expect(result.printers.value).toEqual([{ id: 'mobile 1', name: '前台', isActive: true }])
  // A queue that does not start costs a word, not the end of the wizard.
  expect(toasts).toEqual([`warning: ${t('settings.autoQueueStartFailed')}`])
  expect(done).toHaveBeenCalledOnce()
})

test('an end that cannot be noted says so, and the same button works again', async () => {
  const { result } = inComponent(useWizardEnd)
  main.instead('set-onboarding-completed', { error: 'disk full' })
  await result.end()
  expect([toasts, result.hasEnded.value, location.hash]).toEqual([
    [`error: ${t('settings.saveFailed')}`],
    false,
    '',
  ])
  main.instead('set-onboarding-completed')
  await result.end()
  // The navigation was sent back: the address itself leads on.
  expect([toasts.length, result.hasEnded.value, location.hash]).toEqual([1, true, '#/print'])
})

test('what an action hands on runs alone, right after it', async () => {
  const actions = useActionGroup()
  actions.busy = true
  const told: unknown[] = []
  const work = alone(actions, async () => void told.push(actions.busy))
  await nextTick()
  expect(told).toEqual([])
  actions.busy = false
  await work
  expect([told, actions.busy]).toEqual([[true], false])
})

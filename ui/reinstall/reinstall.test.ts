import { beforeEach, expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { keepText, keptText } from '../browser-storage'
import { showLocale } from '../i18n'
import { useDeviceBinding } from '../shell/device-binding'
import { useLayoutStart } from '../shell/layout-start'
import { useOnboardingStore } from '../stores/onboarding'
import { useSettingsStore } from '../stores/settings'
import { useUserStore } from '../stores/user'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useReinstallActions } from './useReinstallActions'
import { useReinstallBinding } from './useReinstallBinding'
import { useResetCountdown } from './useResetCountdown'

const told = vi.hoisted(() => ({ toasts: [] as string[], routes: [] as unknown[] }))
vi.mock('../feedback', async (original) => {
  const say = (kind: string) => (text: string) => void told.toasts.push(`${kind}: ${text}`)
  const toast = { success: say('success'), warning: say('warning'), error: say('error') }
  return { ...(await original<typeof import('../feedback')>()), toast }
})
vi.mock('../page', () => ({
  usePageRouter: () => ({ push: async (path: unknown) => void told.routes.push(path) }),
}))

const UNBIND = '/print/terminal-unbind/reinstall-unbind'
let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  vi.useRealTimers()
  ;({ main, cloud } = await setUpPage())
  told.toasts.length = told.routes.length = 0
})

const binding = {
  company: '青石数码图文',
  store: '大学路店',
  boundTenantId: 1001,
  boundStoreId: 2001,
  hasExistingConfig: true,
}
const choose = () => inComponent(() => useReinstallActions(binding)).result

/** The window comes up, with nothing on its pages. */
function startWindow() {
  const routes = [{ path: '/:page(.*)', component: {} }]
  const router = createRouter({ history: createMemoryHistory(), routes })
  const setup = () => void useLayoutStart(useDeviceBinding())
  const app = createApp({ setup, render: () => null }).use(router)
  app.mount(document.createElement('div'))
  return { router, leave: () => app.unmount() }
}

test('starting over leaves nothing of the old store, and marks the terminal for its next login', async () => {
  const user = useUserStore()
  user.setToken('old')
  keepText('remembered_username', 'demo')
  await choose().startOver.run()
  expect(cloud.bodiesOf(UNBIND)).toEqual([
    { device_unique_id: 'd0'.repeat(32), tenant_id: 1001, store_id: 2001 },
  ])
  expect([user.isLoggedIn, keptText('access_token'), keptText('remembered_username')]).toEqual([
    false,
    '',
    '',
  ])
  const asked = main.asked.map(({ channel }) => channel)
  for (const step of [
    'set-reinstall-bind',
    'clear-local-config',
    'clear-print-queue-files',
    'clear-onboarding-completed',
    'clear-reinstall-marker',
  ]) {
    expect(asked, step).toContain(step)
  }
  expect([told.routes, told.toasts[0]?.split(':')[0]]).toEqual([['/onboarding'], 'success'])
})

test('the next start speaks the operator’s language, even after a wipe that stopped half-way', async () => {
  const usual = await main.bridge.getLocalConfig()
  await useSettingsStore().updateSettings({ language: 'ko-KR' })
  main.answer('clear-local-config', () => {
    void main.bridge.updateAppConfig({ language: usual?.language })
    return true
  })
  main.instead('clear-print-queue-files', { error: 'held' })
  await choose().startOver.run()
  // The quit empties the browser's storage.
  expect(await main.bridge.getLocalConfig()).toMatchObject({ language: 'ko-KR' })
  showLocale('zh-CN')
})

test('a wipe that fails is told, and goes on where it stopped', async () => {
  const choice = choose()
  const refusal = "Error invoking remote method 'clear-print-queue-files': Error: held"
  main.instead('clear-print-queue-files', { error: refusal })
  await choice.startOver.run()
  expect(told.toasts).toEqual([expect.stringMatching(/^error: [^:]*[:：] ?held$/)])
  expect([told.routes, main.sentTo('clear-reinstall-marker')]).toEqual([[], []])
  expect(main.sentTo('clear-local-config')).toHaveLength(1)

  // The cloud has let the terminal go: it cannot be kept any more.
  await choice.keep.run()
  expect(main.sentTo('set-onboarding-completed')).toEqual([])
  main.instead('clear-print-queue-files')
  main.instead('clear-local-config', { value: false })
  await choice.startOver.run()
  expect(told.routes).toEqual([])
  main.instead('clear-local-config')
  await choice.startOver.run()
  expect(cloud.bodiesOf(UNBIND)).toHaveLength(1)
  expect([told.routes, told.toasts.at(-1)?.split(':')[0]]).toEqual([['/onboarding'], 'success'])
})

test('a wipe that a quit cuts off is finished by the next start', async () => {
  let mark: string | null = null
  main.answer('get-reinstall-marker', () => true)
  main.answer('get-reinstall-bind', () => mark)
  main.answer('set-reinstall-bind', (at) => {
    mark = String(at)
    return true
  })
  // The cloud lets the terminal go; its answer comes too late.
  cloud.replies[UNBIND] = 'silent'
  void choose().startOver.run()
  await vi.waitFor(() => expect(cloud.bodiesOf(UNBIND)).toHaveLength(1))
  expect(main.sentTo('clear-print-queue-files')).toEqual([])

  cloud.replies['/print/file-config/get-config'] = { success: false, message: '终端记录不存在' }
  const { router, leave } = startWindow()
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/onboarding'))
  expect(main.sentTo('clear-print-queue-files')).toHaveLength(1)
  expect(main.sentTo('clear-local-config')).toHaveLength(1)
  leave()
})

test('after the choice the window still hears that the terminal has moved', async () => {
  const CONFIG = '/print/file-config/get-config'
  const at = (store_id: number) => ({ data: { terminal_id: 3, tenant_id: 1, store_id } })
  main.instead('get-reinstall-marker', { value: true })
  cloud.replies[CONFIG] = at(2)
  const { router, leave } = startWindow()
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/reinstall-choice'))
  cloud.replies[CONFIG] = at(5)
  window.dispatchEvent(new Event('device-binding-updated'))
  await vi.waitFor(() => expect(main.sentTo('set-store-id')).toEqual([['5']]))
  leave()
})

test('a cloud that does not let the terminal go holds up nothing, and one choice runs at a time', async () => {
  cloud.replies[UNBIND] = { success: false, message: 'no' }
  const choice = choose()
  await Promise.all([choice.startOver.run(), choice.keep.run()])
  expect(main.sentTo('set-onboarding-completed')).toEqual([])
  expect([told.routes, told.toasts[0]?.split(':')[0]]).toEqual([['/onboarding'], 'warning'])
})

test('keeping the set-up ends the wizard and the question', async () => {
  await choose().keep.run()
  expect([useOnboardingStore().isCompleted, told.routes]).toEqual([true, ['/print']])
  expect(main.sentTo('clear-reinstall-marker').length).toBeGreaterThan(0)
  main.instead('set-onboarding-completed', { error: 'disk' })
  await choose().keep.run()
  expect([told.routes, told.toasts.at(-1)?.split(':')[0]]).toEqual([['/print'], 'error'])
})

test.each([
  [{ company_name: 'A', tenant_id: 1, store_id: 2 }, true, false],
  [{ company_name: 'A', tenant_id: 1, store_id: 0 }, false, true],
  [{ tenant_id: 1, store_id: 2 }, false, true],
  [undefined, false, false], // the cloud is away: both choices stay
])('a cloud that says %j leaves a choice: %s', async (data, isFound, isSentOn) => {
  cloud.replies['/print/file-config/get-config'] = data ? { code: 200, data } : 'unreachable'
  const sendOn = vi.fn(async () => {})
  const { binding, findBinding } = useReinstallBinding(sendOn, () => {})
  await findBinding()
  expect([binding.hasExistingConfig, sendOn.mock.calls.length > 0]).toEqual([isFound, isSentOn])
})

test('every opening of the question takes its 15 s', () => {
  vi.useFakeTimers()
  const { result, leave } = inComponent(useResetCountdown)
  result.startCountdown()
  vi.advanceTimersByTime(14_999)
  expect(result.countdown.value).toBe(1)
  vi.advanceTimersByTime(60_000)
  expect(result.countdown.value).toBe(0)
  result.startCountdown()
  expect(result.countdown.value).toBe(15)
  leave()
  vi.advanceTimersByTime(5000)
  expect(result.countdown.value).toBe(15)
})

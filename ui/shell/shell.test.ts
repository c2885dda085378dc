/*
 * Tries the shell's parts against a simulated main process and cloud: the set-up check, the route
 * guard, the sidebar, the link banner, the store binding and the area that keeps pages alive. A
 * test sets replies on main and cloud, runs the real code, and then looks at its state and at what
 * was sent. Modules with a memory of their own are imported inside the tests, after the registry
 * has been reset.
 */
import { createPinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp, defineComponent, h, nextTick, onMounted } from 'vue'
import { createRouter, createWebHashHistory } from 'vue-router'
import { keepRecord, keepText } from '../browser-storage'
import { onPageShown, useLeaveForGood } from '../page'
import { useUserStore } from '../stores/user'
import { inComponent } from '../test-tools/in-component'
import { setUpPage } from '../test-tools/test-page'
import { useConnection } from './connection'
import { useDeviceBinding } from './device-binding'
import PageArea from './PageArea.vue'

const CONFIG = '/print/file-config/get-config'
/**
 * Code 404 counts as an answer, namely that the terminal belongs to no store, unlike
 * 'unreachable', which is no answer at all.
 */
const unknownDevice = { success: false, code: 404, message: '终端记录不存在' }
const bound = { code: 200, data: { terminal_id: 3001, store_id: 2001, store_name: '大学路店' } }

// The guard is on trial, not the pages behind it.
vi.mock('./WindowLayout.vue', () => ({ default: {} }))
vi.mock('../onboarding/OnboardingPage.vue', () => ({ default: {} }))
vi.mock('../support/SupportPage.vue', () => ({ default: {} }))
vi.mock('../login/LoginPage.vue', () => ({ default: {} }))
vi.mock('../print/PrintBoard.vue', () => ({ default: {} }))

let { main, cloud } = {} as Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  // A test before may have left fake timers behind, on which the set-up of this one could hang.
  vi.useRealTimers()
  // The set-up check keeps its answer in module variables. Without the reset the first test's
  // answer would decide the later ones.
  vi.resetModules()
  ;({ main, cloud } = await setUpPage())
})
/** The check remembers its answer as long as the page lives. */
const freshCheck = () => import('./set-up-check')
/**
 * Router and check come from the same registry until the next reset, so resetOnboardingCache from
 * freshCheck also changes what this router's guard sees.
 */
const freshRouter = async () => (await import('./router')).router

test.each([
  { name: 'the cloud knows it', reply: bound, answer: true, asked: 1 },
  { name: 'the cloud knows nothing of it', reply: unknownDevice, answer: false, asked: 1 },
  // Without an answer nothing is remembered.
  { name: 'the cloud is away', reply: 'unreachable' as const, answer: true, asked: 2 },
  {
    name: 'it never was, and the cloud is away',
    reply: 'unreachable' as const,
    wasSetUp: false,
    answer: false,
    asked: 1,
  },
])('a terminal is set up: $name', async ({ reply, wasSetUp = true, answer, asked }) => {
  main.instead('get-onboarding-completed', { value: wasSetUp })
  cloud.replies[CONFIG] = reply
  const { isOnboardingDone } = await freshCheck()
  // The second question starts when the first has ended, so the number of requests tells whether
  // the answer was remembered: one if it was, two if the cloud was asked again.
  expect([await isOnboardingDone(), await isOnboardingDone()]).toEqual([answer, answer])
  expect(cloud.bodiesOf(CONFIG)).toHaveLength(asked)
})

test('a terminal that was set up waits 2.5 s for a slow cloud, whose answer counts later', async () => {
  vi.useFakeTimers()
  const { isOnboardingDone, isTerminalSetUp, resetOnboardingCache } = await freshCheck()
  let answer = (_reply: Response) => {}
  // The request stays open until the test calls answer, which plays the slow cloud.
  vi.stubGlobal('fetch', () => new Promise<Response>((resolve) => (answer = resolve)))
  const first = isOnboardingDone()
  await vi.advanceTimersByTimeAsync(2500)
  // The patience has won the race with true, but nothing is remembered yet, as the cloud's answer
  // is still under way.
  expect(await first).toBe(true)
  expect(await isTerminalSetUp()).toBe(true) // joins the check, and does not wait again
  answer(new Response(JSON.stringify(unknownDevice)))
  await vi.advanceTimersByTimeAsync(0)
  // The late 404 has been remembered as false and overrules the provisional true.
  expect(await isOnboardingDone()).toBe(false)
  resetOnboardingCache()
  expect(await isOnboardingDone()).toBe(true)
})

test('the wizard’s record of a company is answer enough', async () => {
  // The record counts together with the marker of a finished set-up. With both, the check returns
  // before it would turn to the cloud, hence the empty list of requests below.
  keepRecord('onboarding_tenant_info', { tenant_id: '12', tenant_name: '', phone: '' })
  expect(await (await freshCheck()).isOnboardingDone()).toBe(true)
  expect(cloud.asked).toEqual([])
})

test('the guard leads to the wizard and to the login', async () => {
  cloud.replies[CONFIG] = unknownDevice
  const router = await freshRouter()
  const ends = async (path: string) => {
    await router.push(path)
    return router.currentRoute.value.fullPath
  }
  // The login is not among the pages open without set-up, so an unbound terminal gets to the
  // wizard first.
  expect(await ends('/login')).toBe('/onboarding')
  expect(await ends('/support?from=onboarding')).toBe('/support?from=onboarding')
  const { resetOnboardingCache } = await freshCheck()
  resetOnboardingCache()
  // The reset has set the answer to true, so the login check alone decides: /settings requires a
  // login and nobody is logged in, while /print does not.
  expect([await ends('/settings'), await ends('/print')]).toEqual(['/login', '/print'])
})

test('an interrupted wipe is finished when the cloud was away at the start', async () => {
  // With this marker an unreachable cloud yields true without being remembered. The first
  // navigation therefore passes and wipes nothing, and the second asks again.
  main.instead('get-onboarding-completed', { value: true })
  main.instead('get-reinstall-marker', { value: true })
  main.instead('get-reinstall-bind', { value: String(Date.now()) })
  cloud.replies[CONFIG] = 'unreachable'
  const router = await freshRouter()
  await router.push('/print')
  expect(main.sentTo('clear-print-queue-files')).toEqual([])
  cloud.replies[CONFIG] = unknownDevice
  // Another address than before, because the router drops a push to the current one without
  // running the guard.
  await router.push('/login')
  expect(router.currentRoute.value.path).toBe('/onboarding')
  expect(main.sentTo('clear-print-queue-files')).toHaveLength(1)
})

test('the menu stands whatever form the cloud gives a profile', async () => {
  const { default: AppSidebar } = await import('./AppSidebar.vue')
  // The name comes as a number and the roles as a bare string, and the sidebar has to render both.
  cloud.replies['/user/user/get-user-info'] = { data: { username: 13800000000, roles: '店长' } }
  const pinia = createPinia()
  const user = useUserStore(pinia)
  user.setToken('x')
  await user.fetchUserInfo()
  const place = document.createElement('div')
  const menu = { mainMenuList: [{ path: '/print', title: 'Orders' }], activeMenu: '/print' }
  const app = createApp(AppSidebar, menu).use(pinia)
  app.mount(place)
  expect(place.textContent).toMatch(/13800000000.*店长.*Orders/)
  app.unmount()
})

test('the link is told down after five questions in vain, and a lost one stays told', async () => {
  vi.useFakeTimers()
  main.instead('get-connection-status', { value: { connected: false, initialized: false } })
  const { result: banner, leave } = inComponent(useConnection)
  // Questions go out at 0, 3, 6, 9, 12 and 15 s. One millisecond before the last, the banner must
  // still say connecting.
  await vi.advanceTimersByTimeAsync(14_999)
  expect(banner.status).toBe('connecting')
  await vi.advanceTimersByTimeAsync(1)
  expect(banner).toEqual({ visible: true, status: 'error' })
  main.tell('connection-status-changed', { connected: true })
  await vi.advanceTimersByTimeAsync(3000)
  expect(banner).toEqual({ visible: false, status: 'success' })
  // Leaving ends the subscription, so the loss told next must not reach the banner.
  leave()
  main.tell('connection-status-changed', { connected: false })
  expect(banner.status).toBe('success')
})

test('the main process learns of the store whenever the terminal moves', async () => {
  cloud.replies[CONFIG] = bound
  const { result: binding, leave } = inComponent(useDeviceBinding)
  binding.registerBindingUpdateListener()
  window.dispatchEvent(new Event('device-binding-updated'))
  // The terminal id is sent after the store id has been awaited, so once it is here the store id
  // can be checked without waiting. The cloud's numbers arrive as strings.
  await vi.waitFor(() => expect(main.sentTo('set-terminal-id')).toEqual([['3001']]))
  expect(main.sentTo('set-store-id')).toEqual([['2001']])
  expect(binding.deviceBindingInfo.value?.store_name).toBe('大学路店')
  cloud.replies[CONFIG] = unknownDevice
  window.dispatchEvent(new Event('device-binding-updated'))
  // An update that fails clears the former store instead of leaving it on show.
  await vi.waitFor(() => expect(binding.deviceBindingInfo.value).toBeNull())
  // The network has come back, as after a start that was faster than it.
  cloud.replies[CONFIG] = bound
  // An unknown device sets no retry timer. This event asks again because the link stands and no
  // store is known.
  main.tell('connection-status-changed', { connected: true })
  await vi.waitFor(() => expect(binding.deviceBindingInfo.value).not.toBeNull())
  leave()
})

test('a single lost question does not leave the main process with the former store', async () => {
  vi.useFakeTimers()
  const { result: binding, leave } = inComponent(useDeviceBinding)
  binding.registerBindingUpdateListener()
  cloud.replies[CONFIG] = 'unreachable'
  window.dispatchEvent(new Event('device-binding-updated'))
  // Lets the failure settle, which sets the retry for 30 s later. The reply is changed only then,
  // so the first question cannot get the good answer.
  await vi.advanceTimersByTimeAsync(0)
  cloud.replies[CONFIG] = bound
  // Clearing the shown store leaves the retry timer running, and it now fetches the store with no
  // further event.
  await vi.advanceTimersByTimeAsync(30_000)
  expect(main.sentTo('set-store-id')).toEqual([['2001']])
  expect(binding.deviceBindingInfo.value?.store_name).toBe('大学路店')
  leave()
})

test('a question about the store that fails late does not undo the answer to a newer one', async () => {
  let fail = () => {}
  cloud.replies[CONFIG] = () =>
    new Promise((resolve) => {
      // Held back until the test calls fail, so that the older question can end after the newer
      // one.
      fail = () => resolve('unreachable')
    })
  const { result: binding, leave } = inComponent(useDeviceBinding)
  binding.registerBindingUpdateListener()
  window.dispatchEvent(new Event('device-binding-updated'))
  // The first question must have reached the cloud before the reply is swapped, or both would be
  // answered with the store.
  await vi.waitFor(() => expect(cloud.bodiesOf(CONFIG)).toHaveLength(1))
  cloud.replies[CONFIG] = bound
  await binding.fetchBindingInfo()
  fail()
  // A turn of the event loop lets the late failure run through its handlers. As it is no longer
  // the newest, it must neither clear the store nor set a retry.
  await new Promise((resolve) => setTimeout(resolve))
  expect(binding.deviceBindingInfo.value?.store_name).toBe('大学路店')
  leave()
})

test('a cloud that hangs does not hold up the first start after a reinstallation', async () => {
  vi.useFakeTimers()
  main.instead('get-reinstall-marker', { value: true })
  cloud.replies[CONFIG] = 'silent'
  const { result: binding } = inComponent(useDeviceBinding)
  const choice = binding.checkHasReinstallChoice()
  // At 1500 ms the pause wins with undefined. Its tenant id becomes NaN, which is not above 0, so
  // no choice is offered.
  await vi.advanceTimersByTimeAsync(1500)
  expect(await choice).toBe(false)
})

// The cold update marker decides first and is cleared even though the reinstall marker is set too.
// A tenant of 0 fails the test for an id above 0, and without a reinstall marker the cloud's
// answer plays no part.
test.each([
  { name: 'reinstalled by hand', cold: false, reinstalled: true, tenant: 1001, asks: true },
  { name: 'updated', cold: true, reinstalled: true, tenant: 1001, asks: false },
  { name: 'installed first', cold: false, reinstalled: true, tenant: 0, asks: false },
  { name: 'started', cold: false, reinstalled: false, tenant: 1001, asks: false },
])('the choice after a reinstallation is offered: $name', async (given) => {
  const { cold, reinstalled, tenant, asks } = given
  main.instead('get-cold-update-marker', { value: cold })
  main.instead('get-reinstall-marker', { value: reinstalled })
  cloud.replies[CONFIG] = { code: 200, data: { tenant_id: tenant, store_id: 2001 } }
  const { result: binding } = inComponent(useDeviceBinding)
  expect(await binding.checkHasReinstallChoice()).toBe(asks)
  expect(main.sentTo('clear-cold-update-marker')).toHaveLength(cold ? 1 : 0)
})

// Page a shows that an address seen before is shown without being built, while the same path with
// another query is built anew. Page b leaves for good as soon as it is shown, so its next visit
// builds it again.
test('a page lives on for its address, until it leaves for good', async () => {
  const told: string[] = []
  const somePage = (name: string, leavesForGood = false) =>
    defineComponent({
      setup() {
        const leave = useLeaveForGood()
        onMounted(() => told.push(`${name} built`))
        onPageShown(() => {
          told.push(`${name} shown`)
          if (leavesForGood) leave()
        })
        return () => h('p', name)
      },
    })
  const router = createRouter({
    history: createWebHashHistory(),
    routes: [
      { path: '/', name: 'Print', component: somePage('board') },
      { path: '/a', name: 'A', component: somePage('a') },
      { path: '/b', name: 'B', component: somePage('b', true) },
    ],
  })
  const app = createApp(PageArea).use(router)
  app.mount(document.createElement('div'))
  const visit = async (path: string) => {
    // Emptied before the push, so a visit returns just its own events; the copy below keeps that
    // result from changing with the next visit.
    told.length = 0
    await router.push(path)
    await nextTick()
    return [...told]
  }
  expect(await visit('/a')).toEqual(['a built', 'a shown'])
  expect(await visit('/b')).toEqual(['b built', 'b shown'])
  expect(await visit('/a')).toEqual(['a shown'])
  expect(await visit('/a?from=b')).toEqual(['a built', 'a shown'])
  expect(await visit('/b')).toEqual(['b built', 'b shown'])
  expect(await visit('/')).toEqual(['board built', 'board shown'])
  await visit('/a')
  // The board is built again on its second visit, although it does not ask to leave for good as b
  // does.
  expect(await visit('/')).toEqual(['board built', 'board shown'])
  app.unmount()
  keepText('access_token', '')
})

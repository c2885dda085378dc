import type { Page, Request } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { openMetrics } from './metrics'
import { closeStudio, openScreen } from './studio'

const ROUTES = [
  '/settings',
  '/logs',
  '/profile',
  '/support',
  '/support?from=onboarding',
  '/login',
  '/forgot-password',
  '/register',
  '/reinstall-choice',
  '/onboarding',
  '/agreement',
  '/privacy',
  // Where the terminal stays: here something repeats itself.
  '/print',
]
/** Longer than anything on the page waits. */
const QUIET = 120_000

test('after months in the tray the page holds no more than after a day', async () => {
  const { page, close } = await openScreen({ at: '/privacy', as: 'demo', clock: true })
  await page.addInitScript(countTimers)
  await page.reload()
  await page.getByRole('article').waitFor()
  const settle = followRequests(page)
  const { read, collectGarbage } = await openMetrics(page)

  const holdings = async () => {
    await settle()
    await page.clock.fastForward(QUIET)
    await settle()
    await collectGarbage()
    const { Nodes: nodes = 0, JSEventListeners: listeners = 0 } = await read()
    return { nodes, listeners, timers: await page.evaluate(() => window.timers.size) }
  }
  await page.evaluate(visit, { routes: ROUTES, rounds: 10 })
  const before = await holdings()
  expect(Math.min(...Object.values(before))).toBeGreaterThan(0)
  await page.evaluate(visit, { routes: ROUTES, rounds: 90 })
  const most = Object.fromEntries(
    Object.entries(before).map(([name, count]) => [name, count * 1.05]),
  )
  const grown = async () =>
    Object.entries(await holdings()).filter(([name, count]) => count > (most[name] ?? 0))
  // A page that was left is held by its last request for a moment, but never for good.
  await expect.poll(grown, { message: `before: ${JSON.stringify(before)}` }).toEqual([])
  await close()
})

/** Completes when no request is under way. */
function followRequests(page: Page) {
  const pending = new Set<Request>()
  page.on('request', (request) => pending.add(request))
  page.on('requestfinished', (request) => pending.delete(request))
  page.on('requestfailed', (request) => pending.delete(request))
  return () => expect.poll(() => pending.size).toBe(0)
}

declare global {
  interface Window {
    /** those that have not run out and were not cleared */
    timers: Set<unknown>
  }
}

/** Runs in the page before all else. */
function countTimers() {
  window.timers = new Set()
  const { timers } = window
  const { setTimeout, setInterval, clearTimeout, clearInterval } = window
  const later = (act: () => void, time?: number) => {
    const timer = setTimeout(() => {
      timers.delete(timer)
      act()
    }, time)
    timers.add(timer)
    return timer
  }
  const again = (act: () => void, time?: number) => {
    const timer = setInterval(act, time)
    timers.add(timer)
    return timer
  }
  const never = (clear: (timer?: number) => void) => (timer?: number) => {
    timers.delete(timer)
    clear(timer)
  }
  Object.assign(window, {
    setTimeout: later,
    setInterval: again,
    clearTimeout: never(clearTimeout),
    clearInterval: never(clearInterval),
  })
}

/** Runs in the page: opens each route as often as told. */
async function visit({ routes, rounds }: { routes: string[]; rounds: number }) {
  const main = document.querySelector('main') as Element
  for (let round = 0; round < rounds; round += 1) {
    for (const route of routes) {
      const shown = new Promise<void>((resolve) => {
        new MutationObserver((_, observer) => {
          observer.disconnect()
          resolve()
        }).observe(main, { childList: true })
      })
      location.hash = `#${route}`
      await shown
    }
  }
}

afterAll(closeStudio)

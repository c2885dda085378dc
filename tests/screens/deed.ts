import { afterAll, expect, test } from 'vitest'
import type { Fault } from '../../sim/cloud'
import { closeStudio, openScreen, type Setting, type Stage } from './studio'

interface Deed extends Setting {
  /** the requests on trial: the operator's business is done only when they are answered */
  asks: string[]
  /** what comes before and is not on trial */
  first?: (stage: Stage) => Promise<unknown>
  /** one press of the button on trial, with all that must be typed before it */
  act: (stage: Stage) => Promise<unknown>
  /** waits for what the operator sees when it has worked */
  done: (stage: Stage) => Promise<unknown>
}

/** Longer than the page waits for any answer. */
const SILENCE = 65_000

/**
 * Each request of a deed is once refused and once never answered: no success is shown, no button stays
 * busy, and the same press works when the cloud does.
 */
export function deed(name: string, deed: Deed) {
  test(`${name}, whatever the cloud answers`, async () => {
    const stage = await openScreen({ clock: true, ...deed })
    await deed.first?.(stage)
    await stage.page.evaluate(() => window.toasts.splice(0))
    for (const path of deed.asks) {
      await failsOpenly(deed, stage, path, { status: 500 })
      await failsOpenly(deed, stage, path, { hang: true })
      // Without a fault the cloud would also do what it has left unanswered, and the page might show that.
      stage.cloud.answer(path, { delay: 0 })
    }
    await deed.act(stage)
    await deed.done(stage)
    await stage.close()
  })
  afterAll(closeStudio)
}

async function failsOpenly(deed: Deed, stage: Stage, path: string, fault: Fault) {
  const { page, cloud } = stage
  const what = `${path} ${fault.hang ? 'never answered' : 'refused'}`
  const asked = () => cloud.requests.filter((request) => request.path === path).length
  const before = asked()
  cloud.answer(path, fault)
  await deed.act(stage)
  await expect.poll(asked, { message: what }).toBeGreaterThan(before)
  if (fault.hang) await page.clock.fastForward(SILENCE)
  await expect
    .poll(() => page.locator('button.is-loading, [aria-busy="true"]').count(), { message: what })
    .toBe(0)
  expect(await page.evaluate(() => window.toasts), what).not.toContain('success')
}

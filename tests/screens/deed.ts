import { afterAll, expect, test } from 'vitest'
import { closeStudio, openScreen, type Setting, type Stage } from './studio'

interface Deed extends Setting {
  /** what comes before and is not on trial */
  first?: (stage: Stage) => Promise<unknown>
  /** one press of the button on trial, with all that must be typed before it */
  act: (stage: Stage) => Promise<unknown>
  /** waits for what the operator sees when it has worked */
  done: (stage: Stage) => Promise<unknown>
  /** requests whose failure is not the operator's business */
  mayFail?: string[]
}

/** Longer than the page waits for any answer. */
const SILENCE = 65_000

/**
 * Each request that a deed makes is once refused and once never answered: no success is shown, no button
 * stays busy, and the same press works when the cloud does.
 */
export function deed(name: string, deed: Deed) {
  test(`${name}, whatever the cloud answers`, async () => {
    const paths = await requestsOf(deed)
    for (const path of paths.filter((path) => !deed.mayFail?.includes(path))) {
      for (const fault of [{ status: 500 }, { hang: true }]) {
        await survives(deed, path, fault)
      }
    }
  })
  afterAll(closeStudio)
}

async function requestsOf(deed: Deed): Promise<string[]> {
  const stage = await openScreen(deed)
  await deed.first?.(stage)
  const before = stage.cloud.requests.length
  await deed.act(stage)
  await deed.done(stage)
  const paths = stage.cloud.requests.slice(before).map(({ path }) => path)
  await stage.close()
  expect(paths).not.toEqual([])
  return [...new Set(paths)]
}

async function survives(deed: Deed, path: string, fault: { status?: number; hang?: boolean }) {
  const stage = await openScreen({ clock: true, ...deed })
  const { page, cloud } = stage
  await deed.first?.(stage)
  const asked = cloud.requests.filter((request) => request.path === path).length
  cloud.answer(path, fault)
  await deed.act(stage)
  await expect
    .poll(() => cloud.requests.filter((request) => request.path === path).length)
    .toBeGreaterThan(asked)
  if (fault.hang) await page.clock.fastForward(SILENCE)
  const what = `${path} ${fault.hang ? 'never answered' : 'refused'}`
  await expect
    .poll(() => page.locator('button.is-loading, [aria-busy="true"]').count(), { message: what })
    .toBe(0)
  expect(await page.locator('.el-message--success').allTextContents(), what).toEqual([])
  cloud.answer(path)
  await deed.act(stage)
  await deed.done(stage)
  await stage.close()
}

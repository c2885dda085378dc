/*
 * Restarts one configured terminal under four kinds of cloud failure and expects the board each
 * time. The page's clock stands still except for two steps of 2.5 s, which make up the 5 s
 * allowed.
 */
import { afterAll, expect, test } from 'vitest'
import type { Fault } from '../../sim/cloud/faults'
import { closeStudio, openScreen, startAgain } from './studio'

const CONFIG = '/print/file-config/get-config'

/** What may become of every question to the cloud. */
const clouds: Record<string, Fault | 'not found'> = {
  refuses: { status: 500 },
  hangs: { hang: true },
  'breaks off': { garbage: true },
  'cannot be found': 'not found',
}

test('a terminal that was set up shows its board 5 s after its start, whatever the cloud does', async () => {
  const { page, cloud, close } = await openScreen({ at: '/print', clock: true })
  await page.clock.pauseAt(new Date('2027-03-01T11:00:00+08:00'))
  for (const [name, fault] of Object.entries(clouds)) {
    // A failing name lookup is made in the browser instead of the cloud. The route is never taken
    // back, so this case has to stay last.
    if (fault === 'not found')
      await page.route(/^https?:/, (route) => route.abort('namenotresolved'))
    else cloud.answer('*', fault)
    // Listening starts before the restart, or an early request could be missed.
    const asked = page.waitForRequest((request) => request.url().endsWith(CONFIG))
    await startAgain(page)
    // Whatever waits for the cloud has set its limit by now.
    await asked
    await page.clock.runFor(2500)
    await page.locator('nav').first().waitFor()
    expect(new URL(page.url()).hash, name).toBe('#/print')
    await page.clock.runFor(2500)
    await page.locator('#jobs').waitFor()
    await page.locator('.mask').waitFor({ state: 'detached' })
    cloud.answer('*')
  }
  await close()
})

afterAll(closeStudio)

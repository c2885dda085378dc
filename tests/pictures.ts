import path from 'node:path'
import type { Page } from 'playwright-core'

/** Where `npm run situations` leaves a picture of each situation, for a person to look at. */
export const FOLDER = 'out/pictures'

export async function picture(page: Page, name: string) {
  if (process.env.PICTURES !== 'yes') return
  await page.screenshot({ path: path.join(FOLDER, `${name}.png`), fullPage: true })
}

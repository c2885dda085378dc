import path from 'node:path'
import type { Page } from 'playwright-core'

/** Where the tests leave a picture of each situation, for a person to look at. */
export const FOLDER = 'out/pictures'

export async function picture(page: Page, name: string) {
  await page.screenshot({ path: path.join(FOLDER, `${name}.png`), fullPage: true })
}

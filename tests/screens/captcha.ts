/*
 * Solves the captcha on the page with the answer from the simulated cloud's store.
 */
import type { Cloud } from '../../sim/cloud'
import type { Stage } from './studio'

const icons = ({ page }: Stage) => page.getByRole('dialog').locator('[aria-pressed]')
export const captchaIsShown = (stage: Stage) => icons(stage).first().waitFor()

/** Picks the icons that the captcha asks for, by keyboard alone. */
export async function solveCaptcha(stage: Stage) {
  await captchaIsShown(stage)
  const { captchas } = stage.cloud.store
  // The newest captcha counts. A target at index 4 of the grid is the fifth button.
  const { grid, target_icons } = captchas.at(-1) as Cloud['store']['captchas'][0]
  for (const icon of target_icons) await icons(stage).nth(grid.indexOf(icon)).press('Enter')
}

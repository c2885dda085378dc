import { afterAll, expect, test } from 'vitest'
import { picture } from '../pictures'
import { lookOver } from './look-over'
import {
  closeStudio,
  LANGUAGES,
  type Look,
  openScreen,
  type Setting,
  SIZES,
  type Stage,
} from './studio'

export interface State extends Setting {
  /** brings the page into the state, and waits until it shows it */
  until: (stage: Stage) => Promise<unknown>
}

/** All looks with `npm run situations`, else one a state, by turns. */
const takesAll = process.env.ALL_LOOKS === 'yes'
const looks: Look[] = SIZES.flatMap((size) =>
  [false, true].flatMap((isDark) => LANGUAGES.map((language) => ({ size, isDark, language }))),
)

/** Looks over every state of a screen, and leaves a picture of each. */
export function screen(name: string, states: Record<string, State>) {
  // Each screen begins with another look, so that all are taken by the screens together.
  let turn = [...name].reduce((sum, letter) => sum + letter.charCodeAt(0), 0)
  const takes = Object.entries(states).flatMap(([state, setting]) => {
    turn += 7 // no divisor of the number of looks
    const taken = takesAll ? looks : [looks[turn % looks.length] as Look]
    return taken.map((look) => ({ state, setting, look }))
  })
  test.each(takes)(`${name}: $state ($look.language)`, async ({ state, setting, look }) => {
    const stage = await openScreen(setting, look)
    try {
      await setting.until(stage)
      const { language, isDark, size } = look
      const details = [language, isDark ? 'dark' : 'light', size.height].join('.')
      await picture(stage.page, `screens/${name}/${state}.${details}`)
      expect(await lookOver(stage.page)).toEqual([])
    } finally {
      await stage.close()
    }
  })
  afterAll(closeStudio)
}

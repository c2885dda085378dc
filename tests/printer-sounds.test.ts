/*
 * Runs the alert script in a fixture page and reads the sounds back from the terminal's events:
 * first one speech, then six tones.
 */
import { expect, test } from 'vitest'
import { alertScript } from '../src/main/screen/printer-alert-script'
import { startTerminal } from './program'

test('the alert is spoken and beeps in the page, and the desktop notes both', async () => {
  const terminal = startTerminal({ entry: 'tests/fixtures/desktop-program.cjs' })
  const page = await terminal.page('fixture')
  await page.evaluate(alertScript('【打印机HP 1020 有异常，请注意】', 'zh-CN'))
  expect(await terminal.event('sound', { kind: 'speech' })).toMatchObject({
    text: '【打印机HP 1020 有异常，请注意】',
    ...{ lang: 'zh-CN', rate: expect.closeTo(1.2), volume: 1 },
  })
  const tones = []
  // Six events are awaited one after another, so their order counts: 900 and 1100 hertz must
  // alternate, beginning with 900.
  for (let tone = 0; tone < 6; tone++) tones.push(await terminal.event('sound', { kind: 'tone' }))
  expect(tones.map(({ wave, hertz }) => `${wave} ${hertz}`)).toEqual(
    [900, 1100, 900, 1100, 900, 1100].map((hertz) => `square ${hertz}`),
  )
  expect(tones[5]).toMatchObject({ gain: expect.closeTo(0.08) })
})

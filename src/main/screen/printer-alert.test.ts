/*
 * Runs the alert script for real, in a vm context that stands in for the page, and records what it
 * speaks, plays and logs. playPrinterAlert gets a fake window whose executeJavaScript evaluates
 * the script, so the sentence, its quoting and the tone times are checked together. The records
 * are emptied before each test; language and voice setting are shared with the program and set
 * back after it.
 */
import vm from 'node:vm'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setLanguage } from '../../shared/messages'
import { appConfig } from '../settings/config'
import { playPrinterAlert } from './printer-alert'

interface Tone {
  hertz: number
  gain: number
  from: number
  to: number
}

/** What the page was made to say and to play, and what went wrong in it. */
let spoken: Record<string, unknown>[]
let tones: Tone[]
let complaints: unknown[]
/**
 * Audio outputs opened less those closed; 0 means that none is left open.
 */
let outputs: number

beforeEach(() => {
  spoken = []
  tones = []
  complaints = []
  outputs = 0
})
afterEach(() => {
  setLanguage('zh-CN')
  appConfig.is_voice = true
})

class AudioContext {
  /**
   * A clock that isn't at 0 shows that tones are timed from the output's present time.
   */
  currentTime = 7
  constructor() {
    outputs++
  }
  createGain() {
    return { gain: { value: 1 }, connect: () => {} }
  }
  createOscillator() {
    const tone = { hertz: 0, gain: 0, from: 0, to: 0 }
    const oscillator = {
      frequency: { value: 440 },
      onended: () => {},
      connect(volume: { gain: { value: number } }) {
        tone.gain = volume.gain.value
        return volume
      },
      start(time: number) {
        tone.hertz = this.frequency.value
        tone.from = time
        tones.push(tone)
      },
      stop(time: number) {
        tone.to = time
        // The script sets onended after it calls stop. Called at once, this would be the empty
        // handler, and the output would never be closed.
        queueMicrotask(() => this.onended())
      },
    }
    return oscillator
  }
  close() {
    outputs--
  }
}

const page: Record<string, unknown> = {
  SpeechSynthesisUtterance: class {
    constructor(readonly text: string) {}
  },
  speechSynthesis: { speak: (speech: object) => spoken.push({ ...speech }) },
  AudioContext,
  console: { error: (...values: unknown[]) => complaints.push(values) },
}

function windowWith(parts = page, isDestroyed = false) {
  const executeJavaScript = vi.fn(async (script: string) => {
    const context = vm.createContext({ ...parts })
    // The script uses both window.speechSynthesis and plain speechSynthesis, so window has to be
    // the context itself. It is set on a copy and isn't left on the shared page.
    context.window = context
    return vm.runInContext(script, context)
  })
  return { isDestroyed: () => isDestroyed, webContents: { executeJavaScript } }
}

/**
 * Only undefined brings in the default window; null is passed on as no window at all.
 */
const play = (printerName?: string, printerAlias?: string, window: object | null = windowWith()) =>
  playPrinterAlert({ printerName, printerAlias }, window as BrowserWindow | null)

// The alias is left out of the sentence when it is missing, empty or the same as the cleaned name.
// In an alias only double backslashes become blanks. The fourth row has a quote, line ends and $&
// in the name, which must come through the script's text unchanged, apart from the backslash.
test.each`
  language   | name                     | alias           | sentence
  ${'zh-CN'} | ${'HP 1020'}             | ${undefined}    | ${'【打印机HP 1020 有异常，请注意】'}
  ${'zh-CN'} | ${' \\\\SRV\\HP\\1020 '} | ${'HP 1020'}    | ${'【打印机HP 1020 有异常，请注意】'}
  ${'zh-CN'} | ${'HP 1020'}             | ${'a\\b\\\\c '} | ${'【a\\b c HP 1020 有异常，请注意】'}
  ${'zh-CN'} | ${'"$&\\`\n\u2028</s'}   | ${undefined}    | ${'【打印机"$& `\n\u2028</s 有异常，请注意】'}
  ${'en-US'} | ${'HP 1020'}             | ${''}           | ${'[Printer HP 1020 has an error, please check]'}
  ${'ko-KR'} | ${'HP 1020'}             | ${'계산대'}     | ${'[계산대 HP 1020]에 이상이 있습니다. 확인해 주세요'}
`('$language: $sentence', async ({ language, name, alias, sentence }) => {
  setLanguage(language)
  expect(await play(name, alias)).toEqual({ success: true })
  expect(spoken).toEqual([{ text: sentence, lang: language, rate: 1.2, volume: 1 }])
  expect(complaints).toEqual([])
})

test('six tones, high and low in turn, whose output is let go after the last', async () => {
  await play('HP 1020')
  // The third tone starts at 7 + 2 × 0.5 = 8 and ends at 8.3; closeTo allows for rounding in such
  // sums.
  const tone = (hertz: number, from: number) => ({
    ...{ hertz, gain: 0.08, from: expect.closeTo(7 + from), to: expect.closeTo(7.3 + from) },
  })
  expect(tones).toEqual([
    ...[
      tone(900, 0),
      tone(1100, 0.5),
      tone(900, 1),
      tone(1100, 1.5),
      tone(900, 2),
      tone(1100, 2.5),
    ],
  ])
  expect(outputs).toBe(0)
})

test('without one of the two the other still sounds', async () => {
  const { speechSynthesis: _, ...mute } = page
  expect(await play('A', '', windowWith(mute))).toEqual({ success: true })
  expect([spoken.length, tones.length]).toEqual([0, 6])

  const { AudioContext: __, ...noTones } = page
  await play('A', '', windowWith(noTones))
  expect([spoken.length, tones.length]).toEqual([1, 6])

  const speechSynthesis = {
    speak: () => {
      throw new Error('no voice')
    },
  }
  await play('A', '', windowWith({ ...page, speechSynthesis }))
  // The counts add up over the three runs: 6 tones, none, then 6 more, though speaking failed.
  expect([complaints, tones.length]).toEqual([
    [['[Alert] 语音播报失败:', expect.objectContaining({ message: 'no voice' })]],
    12,
  ])
})

test('nobody is there, nobody wants it, or the page refuses', async () => {
  const closed = windowWith(page, true)
  expect([await play('A', '', null), await play('A', '', closed)]).toEqual([
    { success: true },
    { success: true },
  ])
  expect(closed.webContents.executeJavaScript).not.toHaveBeenCalled()

  appConfig.is_voice = false
  expect(await play('A')).toEqual({ success: false, reason: 'voice disabled' })
  expect(spoken).toEqual([])
  appConfig.is_voice = true

  const told = vi.spyOn(console, 'warn').mockReturnValue()
  const refusing = windowWith()
  refusing.webContents.executeJavaScript.mockRejectedValue(new Error('no page'))
  expect(await play('A', '', refusing)).toEqual({ success: false, error: 'no page' })
  expect(told.mock.calls[0]?.[0]).toBe('[Main] 打印机异常提醒失败:')
})

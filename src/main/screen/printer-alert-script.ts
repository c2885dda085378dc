/** Six tones, high and low in turn. Times in seconds. */
const TONES = { hertz: [900, 1100, 900, 1100, 900, 1100], gain: 0.08, length: 0.3, distance: 0.5 }

/** What the page runs to say a sentence and to beep, each on its own. `lang` is a speech language tag. */
export function alertScript(sentence: string, lang: string): string {
  const input = JSON.stringify({ sentence, lang, tones: TONES })
  return `(${alert})(${input})`
}

/** Runs in the page: it may use nothing but its argument. */
const alert = `function ({ sentence, lang, tones }) {
  try {
    if (window.speechSynthesis) {
      const speech = new SpeechSynthesisUtterance(sentence)
      Object.assign(speech, { lang, rate: 1.2, volume: 1 })
      speechSynthesis.speak(speech)
    }
  } catch (error) {
    console.error('[Alert] 语音播报失败:', error)
  }
  try {
    if (!window.AudioContext) return
    const output = new AudioContext()
    const start = output.currentTime
    tones.hertz.forEach((hertz, place) => {
      const tone = output.createOscillator()
      const volume = output.createGain()
      tone.type = 'square'
      tone.frequency.value = hertz
      volume.gain.value = tones.gain
      tone.connect(volume).connect(output.destination)
      tone.start(start + place * tones.distance)
      tone.stop(start + place * tones.distance + tones.length)
      if (place === tones.hertz.length - 1) tone.onended = () => output.close()
    })
  } catch (error) {
    console.error('[Alert] 蜂鸣声播放失败:', error)
  }
}`

/** What a page makes heard. Times in seconds. */
export type Sound =
  | { kind: 'speech'; text: string; lang: string; rate: number; volume: number }
  | { kind: 'tone'; wave: string; hertz: number; gain: number; from: number; to: number }

/** Runs in the page's own world and tells what would come out of the PC's speakers. */
export function followSounds(tell: (sound: Sound) => void) {
  speechSynthesis.speak = ({ text, lang, rate, volume }) =>
    tell({ kind: 'speech', text, lang, rate, volume })
  const gains = new WeakMap<AudioNode, GainNode>()
  const starts = new WeakMap<AudioNode, number>()
  const { connect } = AudioNode.prototype
  const { start, stop } = OscillatorNode.prototype
  AudioNode.prototype.connect = function (this: AudioNode, ...args: [never]) {
    if ((args[0] as unknown) instanceof GainNode) gains.set(this, args[0])
    return connect.apply(this, args)
  } as typeof connect
  OscillatorNode.prototype.start = function (from = 0) {
    starts.set(this, from)
    start.call(this, from)
  }
  OscillatorNode.prototype.stop = function (to = 0) {
    const hertz = this.frequency.value
    const gain = gains.get(this)?.gain.value ?? 1
    tell({ kind: 'tone', wave: this.type, hertz, gain, from: starts.get(this) ?? 0, to })
    stop.call(this, to)
  }
}

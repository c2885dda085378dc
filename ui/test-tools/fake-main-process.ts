import { createAppBridge } from '../../src/preload/app-bridge'
import type { MainEvents, PageMessages } from '../../src/shared/bridge/events'
import type { BridgeRequests } from '../../src/shared/bridge/requests'
import { type Answers, usualAnswers } from './usual-answers'

type Channel = keyof BridgeRequests
type Reply<Asked extends Channel> = ReturnType<BridgeRequests[Asked]>

/** How a request goes instead of being answered as usual; can be handed to a page in a browser. */
export type Instead<Asked extends Channel = Channel> =
  | { value: Reply<Asked>; after?: number }
  /** the request itself fails with the text */
  | { error: string; after?: number }
  | { never: true }

/** The bridge as the program publishes it, with a made-up main process behind it. */
export class FakeMainProcess {
  /** every request and message of the page, in order */
  readonly asked: { channel: string; sent: unknown[] }[] = []
  readonly #answers: Answers = usualAnswers()
  readonly #instead = new Map<string, Instead>()
  readonly #listeners = new Map<string, Set<(event: unknown, payload: unknown) => void>>()

  readonly bridge = createAppBridge({
    invoke: async (channel, ...values) => {
      // What cannot be copied cannot travel, in either direction.
      const sent = structuredClone(values)
      this.asked.push({ channel, sent })
      return structuredClone(await this.#reply(channel as Channel, sent))
    },
    send: (channel, ...values) => {
      this.asked.push({ channel, sent: structuredClone(values) })
    },
    on: (channel, listener) => {
      const listeners = this.#listeners.get(channel) ?? new Set()
      this.#listeners.set(channel, listeners.add(listener))
    },
    removeListener: (channel, listener) => this.#listeners.get(channel)?.delete(listener),
  })

  /** Answers by a function, as the main process would. */
  answer<Asked extends Channel>(channel: Asked, answer: Answers[Asked]) {
    this.#answers[channel] = answer
    return this
  }

  /** Without `how` the request goes as usual again. */
  instead<Asked extends Channel>(channel: Asked, how?: Instead<Asked>) {
    if (how) this.#instead.set(channel, how as Instead)
    else this.#instead.delete(channel)
    return this
  }

  /** Sends an event to the page. */
  tell<Told extends keyof MainEvents>(channel: Told, payload?: MainEvents[Told]) {
    for (const listener of this.#listeners.get(channel) ?? []) listener({}, payload)
  }

  /** What the page sent with each request of a channel. */
  sentTo(channel: Channel | keyof PageMessages) {
    return this.asked.filter((request) => request.channel === channel).map(({ sent }) => sent)
  }

  async #reply(channel: Channel, sent: unknown[]): Promise<unknown> {
    const how = this.#instead.get(channel)
    if (how && 'never' in how) return new Promise(() => {})
    if (how?.after) await new Promise((resolve) => setTimeout(resolve, how.after))
    if (how && 'error' in how) throw new Error(how.error)
    if (how) return how.value
    return (this.#answers[channel] as (...values: unknown[]) => unknown)(...sent)
  }
}

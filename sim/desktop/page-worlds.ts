import { followSounds, type Sound } from './page-sound'
import { pack, unpack } from './plain-data'

/** The isolated world that the preload script runs in; the page's own scripts cannot reach into it. */
export const PRELOAD_WORLD = 'preload'

type Callback = (...args: unknown[]) => unknown
interface Settling {
  resolve(value: unknown): void
  reject(error: Error): void
}

/**
 * Runs in both worlds of a page. They meet only through events, whose details the browser copies;
 * functions stay where they are and are called from the other side by number.
 */
function linkWorlds(here: string, there: string) {
  const lent: Callback[] = []
  const settling = new Map<number, Settling>()
  let calls = 0
  let answer: { value?: unknown; error?: string; later?: boolean } | undefined

  const tell = (what: string, detail: unknown) =>
    window.dispatchEvent(new CustomEvent(`${there}:${what}`, { detail }))
  const hear = (what: string, listener: (detail: never) => void) =>
    window.addEventListener(
      `${here}:${what}`,
      (event) => {
        event.stopImmediatePropagation()
        listener((event as CustomEvent).detail as never)
      },
      true,
    )

  /** A copy for the other side. What is neither plain data nor holds functions cannot be copied. */
  const lend = (value: unknown): unknown => {
    if (typeof value === 'function') return { $function: lent.push(value as Callback) - 1 }
    if (value === null || typeof value !== 'object') return value
    try {
      return structuredClone(value)
    } catch {
      const before = lent.length
      const parts = Object.entries(value).map(([key, part]) => [key, lend(part)] as const)
      if (lent.length === before) throw new Error('An object could not be cloned.')
      return Array.isArray(value) ? parts.map(([, part]) => part) : Object.fromEntries(parts)
    }
  }
  const take = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(take)
    if (value === null || Object.prototype.toString.call(value) !== '[object Object]') return value
    const record = value as Record<string, unknown>
    if ('$function' in record) return (...args: unknown[]) => call(record.$function, args)
    return Object.fromEntries(Object.entries(record).map(([key, part]) => [key, take(part)]))
  }

  const call = (number: unknown, args: unknown[]) => {
    const id = ++calls
    answer = undefined
    tell('call', { id, number, args: args.map(lend) })
    const { value, error, later } =
      answer ?? ({} as { value?: unknown; error?: string; later?: boolean })
    if (error !== undefined) throw new Error(error)
    if (!later) return take(value)
    return new Promise((resolve, reject) => settling.set(id, { resolve, reject }))
  }
  const message = (error: unknown) => String((error as Error)?.message ?? error)

  hear('call', ({ id, number, args }: { id: number; number: number; args: unknown[] }) => {
    try {
      const value = lent[number]?.(...args.map(take))
      if (!(value instanceof Promise)) return tell('answer', { value: lend(value) })
      tell('answer', { later: true })
      value.then(
        (result) => tell('settle', { id, value: lend(result) }),
        (error) => tell('settle', { id, error: message(error) }),
      )
    } catch (error) {
      tell('answer', { error: message(error) })
    }
  })
  hear('answer', (detail: typeof answer) => {
    answer = detail
  })
  hear('settle', ({ id, value, error }: { id: number; value: unknown; error?: string }) => {
    const { resolve, reject } = settling.get(id) as Settling
    settling.delete(id)
    if (error === undefined) resolve(take(value))
    else reject(new Error(error))
  })
  return { tell, hear, lend, take }
}

/** What a page wants of its window. */
export interface OrderOfPage {
  close?: true
  title?: string
  open?: { url: string; frameName: string }
  /** pressed, and not used by the page, e.g. "Control+R" */
  keys?: string
  sound?: Sound
}

/** The page's own world: receives what the preload script publishes, and drives its window. */
function pageWorld(link: ReturnType<typeof linkWorlds>, hearSounds: typeof followSounds) {
  const scope = window as unknown as { toWindow?: (order: string) => void }
  const binding = scope.toWindow
  delete scope.toWindow // the page's scripts do not see it
  const toWindow = (order: OrderOfPage) => binding?.(JSON.stringify(order))
  window.close = () => toWindow({ close: true })
  hearSounds((sound) => toWindow({ sound }))

  // The browser itself must open nothing: its window would load before the program is asked.
  window.open = (url = 'about:blank', frameName = '') => {
    toWindow({ open: { url: new URL(url, document.baseURI).href, frameName } })
    return null
  }
  window.addEventListener('click', (event) => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href][target]')
    if (!link || event.defaultPrevented || /^_(self|top|parent)$/.test(link.target)) return
    event.preventDefault()
    window.open(link.href, link.target)
  })

  window.addEventListener('keydown', (event) => {
    const { altKey, ctrlKey, key, shiftKey } = event
    if (!ctrlKey && !altKey) return
    const held = [ctrlKey && 'Control', altKey && 'Alt', shiftKey && 'Shift'].filter(Boolean)
    const keys = /^(Control|Alt|Shift)$/.test(key) ? held : [...held, key.toUpperCase()]
    // After the page's own listeners.
    setTimeout(() => event.defaultPrevented || toWindow({ keys: keys.join('+') }))
  })

  window.addEventListener('DOMContentLoaded', () => {
    const tellTitle = () => toWindow({ title: document.title })
    const title = document.querySelector('title')
    if (title) new MutationObserver(tellTitle).observe(title, { childList: true })
    tellTitle()
  })

  const freeze = (value: unknown): unknown => {
    if (value && typeof value === 'object') for (const part of Object.values(value)) freeze(part)
    return Object.freeze(value)
  }
  link.hear('publish', ({ name, api }: { name: string; api: unknown }) => {
    Object.defineProperty(window, name, { value: freeze(link.take(api)), enumerable: true })
  })
}

/** The preload script's world: `require('electron')` gives it the messages to the main process. */
function preloadWorld(
  link: ReturnType<typeof linkWorlds>,
  wire: { pack: typeof pack; unpack: typeof unpack },
  script: (...names: unknown[]) => void,
) {
  const scope = globalThis as unknown as Record<string, (text: string) => void>
  const post = (message: object) => scope.toMainProcess?.(wire.pack(message))
  const listeners = new Map<string, Callback[]>()
  const asked = new Map<number, Settling>()
  let requests = 0

  type Reply = { id: number; value?: unknown; error?: string }
  type Event = { channel: string; args: unknown[] }
  scope.fromMainProcess = (text: string) => {
    const message = wire.unpack(text) as Reply | Event
    if ('channel' in message) {
      const event = { sender: ipcRenderer, ports: [], defaultPrevented: false }
      for (const listener of [...(listeners.get(message.channel) ?? [])]) {
        listener(event, ...message.args)
      }
      return
    }
    const { resolve, reject } = asked.get(message.id) as Settling
    asked.delete(message.id)
    if (message.error === undefined) resolve(message.value)
    else reject(new Error(message.error))
  }

  const loud = (owner: string, object: object) =>
    new Proxy(object, {
      get(target, key) {
        if (key in target || typeof key === 'symbol' || key === 'then')
          return Reflect.get(target, key)
        throw new Error(`the simulated desktop has no ${owner}.${key} yet`)
      },
    })
  const on = (channel: string, listener: Callback) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    return ipcRenderer
  }
  const off = (channel: string, listener: Callback) => {
    const kept = [...(listeners.get(channel) ?? [])]
    const place = kept.lastIndexOf(listener)
    if (place >= 0) kept.splice(place, 1)
    listeners.set(channel, kept)
    return ipcRenderer
  }
  const ipcRenderer: object = loud('ipcRenderer', {
    send: (channel: string, ...args: unknown[]) => post({ channel, args }),
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++requests
        post({ id, channel, args })
        asked.set(id, { resolve, reject })
      }),
    on,
    addListener: on,
    off,
    removeListener: off,
    once(channel: string, listener: Callback) {
      const once: Callback = (...args) => {
        off(channel, once)
        listener(...args)
      }
      return on(channel, once)
    },
    removeAllListeners(channel: string) {
      listeners.delete(channel)
      return ipcRenderer
    },
  })
  const contextBridge = loud('contextBridge', {
    exposeInMainWorld: (name: string, api: unknown) =>
      link.tell('publish', { name, api: link.lend(api) }),
  })

  const module = { exports: {} }
  const require = (name: string) => {
    if (name === 'electron') return loud('electron (in a page)', { contextBridge, ipcRenderer })
    throw new Error(`module not found: ${name}`)
  }
  script(require, module, module.exports, { platform: 'win32', sandboxed: true })
}

// Only the window's own page has a bridge, not the frames inside it.
const inTopFrame = (source: string) => `if (window === window.top) { ${source} }`

export const pageWorldSource = inTopFrame(
  `(${pageWorld})((${linkWorlds})('page', 'preload'), ${followSounds})`,
)

export const preloadWorldSource = (script: string) =>
  inTopFrame(`(${preloadWorld})((${linkWorlds})('preload', 'page'), { pack: ${pack}, unpack: ${unpack} },
    (require, module, exports, process) => { ${script}\n })`)

/** Makes the browser ask before a real window goes. */
export const holdWindowSource = `addEventListener('beforeunload', (event) => event.preventDefault())`

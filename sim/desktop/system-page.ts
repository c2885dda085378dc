import { openPage, type Page } from './page'

const style = `
  html { box-sizing: border-box; min-height: 100%; border: 1px solid #8a8a8a }
  body { margin: 0; padding: 16px; font: 14px 'Segoe UI', 'Noto Sans CJK SC', sans-serif; color: #1b1b1b }
  h1 { margin: 0 0 8px; font-size: 18px; font-weight: 600 }
  p { margin: 0 0 16px; white-space: pre-wrap }
  button { padding: 6px 16px; margin-right: 8px; font: inherit }
  ul { margin: 8px 0; padding: 0; list-style: none }
  li button { width: 100%; border: 0; background: none; text-align: start }`

export interface SystemPageOptions {
  title: string
  place: { left: number; top: number; width: number; height: number }
  /** HTML; a button tells its place by \`answer(0)\`, \`answer(1)\` … */
  body: string
  onAnswer(answer: number): void
  onClosed?(): void
}

/** What Windows draws itself (a message box, a notification, the tray) as a small page to look at and click. */
export class SystemPage {
  #closed = false
  /** can be seen and clicked */
  readonly ready: Promise<void>
  readonly #page: Promise<Page>

  constructor(options: SystemPageOptions) {
    const { title, place, body } = options
    const html = `<!doctype html><html lang="zh-CN"><title>${asText(title)}</title><style>${style}</style><body>${body}`
    const url = `data:text/html;charset=utf-8,${encodeURIComponent(html)}`
    this.#page = openPage(place, {
      event: ({ method, params }) => {
        if (method === 'Runtime.bindingCalled') options.onAnswer(Number(params.payload))
      },
      closed: () => {
        if (!this.#closed) options.onClosed?.()
        this.#closed = true
      },
    })
    this.ready = this.#page.then(async ({ send }) => {
      // A page that already leaves for another address loses these.
      await Promise.all([send('Runtime.enable'), send('Runtime.addBinding', { name: 'answer' })])
      await send('Page.navigate', { url })
    })
    this.ready.catch(() => {}) // the program ended meanwhile
  }

  close() {
    if (this.#closed) return
    this.#closed = true
    void this.#page.then((page) => page.close()).catch(() => {})
  }
}

export const asText = (text: string) =>
  text.replace(/[&<>"']/g, (char) => `&#${char.charCodeAt(0)};`)

export const button = (label: string, answer: number) =>
  `<button onclick="answer('${answer}')">${asText(label)}</button>`

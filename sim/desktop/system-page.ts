import { openPage, type Page } from './page'

const style = `
  html { box-sizing: border-box; width: max-content; max-width: 480px; border: 1px solid #8a8a8a }
  body { margin: 0; padding: 16px; font: 14px 'Segoe UI', 'Noto Sans CJK SC', sans-serif; color: #1b1b1b }
  h1 { margin: 0 0 8px; font-size: 18px; font-weight: 600 }
  p { margin: 0 0 16px; white-space: pre-wrap; overflow-wrap: anywhere }
  button { padding: 6px 16px; margin-right: 8px; font: inherit }
  ul { margin: 8px 0; padding: 0; list-style: none }
  li button, .link { width: 100%; border: 0; background: none; text-align: start }
  .link { margin: 4px 0; padding: 12px; border-left: 4px solid #003399; font-size: 18px; color: #003399 }`

/** Puts the page there and tells how much room it takes. */
const draw = (html: string) => `
  document.write(${JSON.stringify(html)})
  document.close()
  var { offsetWidth: width, offsetHeight: height } = document.documentElement
  ;({ width, height })`

export interface SystemPageOptions {
  title: string
  place: { left: number; top: number }
  /** HTML; a button tells its place by \`answer(0)\`, \`answer(1)\` … */
  body: string
  onAnswer(answer: number): void
  onClosed?(): void
}

/** All that are open, for whoever shows them elsewhere. */
export const systemPages = new Set<SystemPage>()
let lastId = 0

/**
 * What Windows draws itself (a message box, a notification, the tray) as a small page to look at and
 * click, as large as its text.
 */
export class SystemPage {
  #closed = false
  readonly id = ++lastId
  readonly title: string
  readonly page: Promise<Page>
  /** can be seen and clicked */
  readonly ready: Promise<void>

  constructor(options: SystemPageOptions) {
    const { title, place, body } = options
    const html = `<!doctype html><html lang="zh-CN"><title>${asText(title)}</title><style>${style}</style><body>${body}`
    this.title = title
    this.page = openPage(
      { ...place, width: 480, height: 260 },
      {
        event: ({ method, params }) => {
          if (method === 'Runtime.bindingCalled') options.onAnswer(Number(params.payload))
        },
        closed: () => {
          if (!this.#closed) options.onClosed?.()
          this.#end()
        },
      },
    )
    this.ready = this.page.then(async ({ send, resize }) => {
      await Promise.all([send('Runtime.enable'), send('Runtime.addBinding', { name: 'answer' })])
      const drawn = { expression: draw(html), returnByValue: true }
      await resize((await send('Runtime.evaluate', drawn)).result.value)
    })
    this.ready.catch(() => {}) // the program ended meanwhile
    systemPages.add(this)
  }

  #end() {
    this.#closed = true
    systemPages.delete(this)
  }

  close() {
    if (this.#closed) return
    this.#end()
    void this.page.then((page) => page.close()).catch(() => {})
  }
}

export const asText = (text: string) =>
  text.replace(/[&<>"']/g, (char) => `&#${char.charCodeAt(0)};`)

export const button = (label: string, answer: number) =>
  `<button onclick="answer('${answer}')">${asText(label)}</button>`

import type * as Electron from 'electron'
import type { BrowserWindow } from './browser-window'
import { note } from './log'
import { loud } from './stand-in'
import { asText, button, SystemPage } from './system-page'

type Owned = [window: BrowserWindow, options: Electron.MessageBoxOptions]

/** Labels that Windows has a button for; without `noLink` it makes large links of all others. */
const USUAL = /^(ok|yes|no|cancel|retry|close)$/i

/** Answers the number of the clicked button. */
function ask(options: Electron.MessageBoxOptions, owner?: BrowserWindow): Promise<number> {
  const { title = '', message, detail, type = 'none', noLink = false } = options
  const buttons = options.buttons?.length ? options.buttons : ['OK']
  const links = noLink ? [] : buttons.filter((label) => !USUAL.test(label))
  return new Promise((resolve) => {
    const unlock = owner?.lock()
    const finish = (response: number) => {
      note('message-box-answered', { title, button: buttons[response], response })
      owner?.off('closed', dismiss)
      unlock?.()
      box.close()
      resolve(response)
    }
    const dismiss = () => finish(options.cancelId ?? cancelButton(buttons, options.defaultId))
    const texts = [message, detail].filter(Boolean).map((text) => `<p>${asText(text ?? '')}</p>`)
    const answers = buttons.map((label, answer) =>
      links.includes(label)
        ? button(label, answer).replace('<button', '<button class="link"')
        : button(label, answer),
    )
    const box = new SystemPage({
      title: `message box: ${title}`,
      place: { left: 360, top: 270 },
      body: `<h1>${asText(title)}</h1>${texts.join('')}${answers.join('')}`,
      onAnswer: finish,
      onClosed: dismiss,
    })
    owner?.once('closed', dismiss)
    const shown = { type, title, message, detail, buttons, links, window: owner?.id }
    void box.ready.then(() => note('message-box', shown)).catch(() => {})
  })
}

/** Without a named cancel button the platform takes the one that reads like it, else the first that is not the default. */
function cancelButton(buttons: string[], defaultId?: number) {
  const named = buttons.findIndex((label) => /^(cancel|no)$/i.test(label))
  if (named >= 0) return named
  return defaultId === 0 && buttons.length > 1 ? 1 : 0
}

export const dialog = loud('dialog', {
  async showMessageBox(...args: Owned | [options: Electron.MessageBoxOptions]) {
    const [owner, options] = args.length === 2 ? args : [undefined, args[0]]
    return { response: await ask(options, owner), checkboxChecked: false }
  },

  /** On a real PC the program stands still until this box is answered; here it goes on. */
  showErrorBox(title: string, content: string) {
    void ask({ type: 'error', title, message: content })
  },
})

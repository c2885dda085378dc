import type * as Electron from 'electron'
import type { BrowserWindow } from './browser-window'
import { note } from './log'
import { loud } from './stand-in'
import { asText, button, SystemPage } from './system-page'

type Owned = [window: BrowserWindow, options: Electron.MessageBoxOptions]

/** Answers the number of the clicked button. */
function ask(options: Electron.MessageBoxOptions, owner?: BrowserWindow): Promise<number> {
  const { title = '', message, detail, type = 'none' } = options
  const buttons = options.buttons?.length ? options.buttons : ['OK']
  return new Promise((resolve) => {
    const finish = (response: number) => {
      note('message-box-answered', { title, button: buttons[response], response })
      owner?.off('closed', dismiss)
      box.close()
      resolve(response)
    }
    const dismiss = () => finish(options.cancelId ?? cancelButton(buttons, options.defaultId))
    const texts = [message, detail].filter(Boolean).map((text) => `<p>${asText(text ?? '')}</p>`)
    const box = new SystemPage({
      title: `message box: ${title}`,
      place: { left: 360, top: 270, width: 480, height: 260 },
      body: `<h1>${asText(title)}</h1>${texts.join('')}${buttons.map(button).join('')}`,
      onAnswer: finish,
      onClosed: dismiss,
    })
    owner?.once('closed', dismiss)
    const shown = { type, title, message, detail, buttons, window: owner?.id }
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

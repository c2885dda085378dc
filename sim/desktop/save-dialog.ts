/*
 * Shows a system page with two buttons and resolves to the full path after a save, or to undefined
 * when the user cancels or closes it.
 */
import path from 'node:path'
import { app } from './app'
import { asText, button, SystemPage } from './system-page'

/**
 * Must match the place of 保存 in the list of buttons.
 */
const SAVE = 0

/** The system's question where a download goes; it only offers the Downloads folder. */
export function askWhereToSave(name: string): Promise<string | undefined> {
  // Folders in the suggested name are dropped: "a/b.txt" becomes "b.txt" in Downloads.
  const file = path.join(app.getPath('downloads'), path.basename(name))
  return new Promise((resolve) => {
    const dialog = new SystemPage({
      title: `save as: ${name}`,
      place: { left: 360, top: 270 },
      body: `<h1>另存为</h1><p>${asText(file)}</p>${['保存', '取消'].map(button).join('')}`,
      onAnswer(answer) {
        dialog.close()
        resolve(answer === SAVE ? file : undefined)
      },
      onClosed: () => resolve(undefined),
    })
  })
}

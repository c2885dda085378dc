import fs from 'node:fs'
import type * as Electron from 'electron'
import { fault } from './faults'
import { note } from './log'
import { loud } from './stand-in'

type Operation = 'create' | 'update' | 'replace'

/** A shortcut file holds its properties as readable JSON. */
const read = (file: string) => JSON.parse(fs.readFileSync(file, 'utf8')) as Electron.ShortcutDetails

export const shell = loud('shell', {
  /** The browser works where the program does, unless that says otherwise. */
  async openExternal(
    url: string,
    { workingDirectory = process.cwd() }: Electron.OpenExternalOptions = {},
  ) {
    const failure = fault('open')
    note('address-opened', { url, workingDirectory, failure })
    if (failure) throw new Error(failure)
  },

  /** Answers the failure's text, or an empty one. */
  async openPath(file: string) {
    const failure = fault('open') ?? (fs.existsSync(file) ? '' : 'Failed to open path')
    note('file-opened', { file, failure: failure || undefined })
    return failure
  },

  showItemInFolder(file: string) {
    note('folder-opened', { file })
  },

  readShortcutLink(file: string): Electron.ShortcutDetails {
    if (fault('shortcutUnreadable')) throw new Error('Failed to read shortcut link')
    try {
      return read(file)
    } catch {
      throw new Error('Failed to read shortcut link')
    }
  },

  writeShortcutLink(
    file: string,
    ...args: [Operation, Electron.ShortcutDetails] | [Electron.ShortcutDetails]
  ): boolean {
    const [operation, details] = args.length === 2 ? args : (['create', args[0]] as const)
    const possible = operation === 'create' || fs.existsSync(file)
    const written = possible && !fault('shortcutRefused')
    if (written) {
      const kept = operation === 'update' ? read(file) : {}
      fs.writeFileSync(file, `${JSON.stringify({ ...kept, ...details }, null, 2)}\n`)
    }
    note('shortcut', { file, operation, written, ...details })
    return written
  },
})

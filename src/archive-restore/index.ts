import path from 'node:path'
import { app, dialog } from 'electron'
import { readJsonObject } from '../main/json-object'
import { canBeOpened, restoreArchive } from './restore-archive'

/**
 * A program of its own, in the folder `app` beside the application archive. The platform starts it when
 * the archive is gone, which security software is known for: the newest backup takes its place, and the
 * program starts again.
 */

/** What one start did about the archive is told to the next one, with the time: arguments outlive it. */
const FOUND = '--archive-found'
const RESTORED = '--archive-restored'
const SOON_MS = 5 * 60_000

interface Notice {
  title: string
  /** with the place of `{dir}` */
  body: string
}

async function main() {
  // An impatient operator starts the program twice; two copies in one place would spoil each other.
  if (!app.requestSingleInstanceLock()) return
  const { argv, resourcesPath } = process
  const dataFolder = app.getPath('userData')
  const done = await bringBack(path.join(resourcesPath, 'app.asar'), dataFolder)
  if (done) {
    console.log(`[Restore] the program starts again: ${done}`)
    const others = argv.slice(1).filter((word) => !/^--archive-/.test(word))
    app.relaunch({ args: [...others, `${done}=${Date.now()}`] })
    return
  }
  // From here on another start may find the archive in its place again.
  app.releaseSingleInstanceLock()
  const { title, body } = chooseNotice(path.join(dataFolder, 'local-config.json'))
  const message = body.replace('{dir}', () => `   ${resourcesPath}`)
  await dialog.showMessageBox({ type: 'warning', title, message, noLink: true })
}

/** Undefined when nothing is left to try. */
async function bringBack(archive: string, dataFolder: string) {
  // If it is gone again so soon, whoever takes it will take it every time.
  if (didJustNow(RESTORED)) return undefined
  // Held for a moment at the start, it is no reason to go back to an older version.
  if (!didJustNow(FOUND) && (await canBeOpened(archive))) return FOUND
  return (await restoreArchive(archive, path.join(dataFolder, 'backup'))) ? RESTORED : undefined
}

function didJustNow(step: string) {
  const told = process.argv.find((word) => word.startsWith(`${step}=`))
  return told !== undefined && Date.now() - Number(told.slice(step.length + 1)) < SOON_MS
}

/** In the operator's language, else in Chinese. The catalogues' texts were copied here when this was built. */
function chooseNotice(config: string): Notice {
  const notices = readJsonObject(path.join(import.meta.dirname, 'notices.json'))
  const { language } = readJsonObject(config)
  return (notices[String(language)] ?? notices['zh-CN']) as Notice
}

void app
  .whenReady()
  .then(main)
  .catch((error) => console.error('[Restore] failed:', error))
  .finally(() => app.exit(0))

import fs from 'node:fs'
import path from 'node:path'
import { app, type DownloadItem, session, shell } from 'electron'
import type { Answer, WebDownload } from '../../shared/bridge/requests'
import { toSafeFileName } from './download-name'
import { isWebAddress } from './web-address'

const TIME_LIMIT_MS = 60_000

/** What is opened after its download. Anything else may be a program in disguise. */
const DOCUMENTS = ['pdf', 'jpg', 'jpeg', 'png', 'txt', 'csv', 'doc', 'docx', 'xls', 'xlsx', 'ppt']
const OPENED_ENDINGS = [...DOCUMENTS, 'pptx', 'zip'].map((ending) => `.${ending}`)

/** Downloads that a request has taken; two requests for one address must not share a file. */
const claimed = new WeakSet<DownloadItem>()

/** Saves a file from the web in the Downloads folder, replacing an older one of its name. */
export async function downloadExternalFile(
  request: WebDownload,
): Promise<Answer<{ filePath: string }>> {
  const { url, openAfterDone } = request
  if (!isWebAddress(url)) return unfinished('cancelled')
  const filePath = prepareTarget(request.filename)
  const answer = await download(url, filePath)
  if (answer.success && openAfterDone) openDocument(filePath)
  return answer
}

const unfinished = (state: string) => ({
  success: false as const,
  error: `下载未完成，状态: ${state}`,
})

function prepareTarget(filename: string): string {
  const name = toSafeFileName(filename)
  if (!name) throw new Error('The download has no file name')
  const folder = getDownloadsFolder()
  fs.mkdirSync(folder, { recursive: true })
  const filePath = path.join(folder, name)
  try {
    fs.rmSync(filePath, { force: true })
  } catch (error) {
    console.error('[System] older download not deleted:', error)
  }
  return filePath
}

function getDownloadsFolder(): string {
  try {
    return app.getPath('downloads')
  } catch {
    return path.join(app.getPath('userData'), 'downloads')
  }
}

/** The time limit ends the waiting, not the transfer. */
function download(url: string, filePath: string): Promise<Answer<{ filePath: string }>> {
  const { defaultSession } = session
  return new Promise((resolve) => {
    const finish = (answer: Answer<{ filePath: string }>) => {
      clearTimeout(timer)
      defaultSession.off('will-download', claim)
      resolve(answer)
    }
    const claim = (_event: unknown, item: DownloadItem) => {
      if (claimed.has(item) || !item.getURLChain().map(normalize).includes(normalize(url))) return
      claimed.add(item)
      defaultSession.off('will-download', claim)
      item.setSavePath(filePath)
      item.once('done', (_event, state) =>
        finish(state === 'completed' ? { success: true, filePath } : unfinished(state)),
      )
    }
    const timer = setTimeout(() => finish({ success: false, error: '下载超时' }), TIME_LIMIT_MS)
    defaultSession.on('will-download', claim)
    defaultSession.downloadURL(url)
  })
}

/** The platform tells addresses in its own spelling: lower case hosts, no blanks, no place in the page. */
function normalize(address: string): string {
  const url = new URL(address)
  url.hash = ''
  return url.href
}

function openDocument(filePath: string) {
  if (!OPENED_ENDINGS.includes(path.extname(filePath).toLowerCase())) return
  const tell = (error: unknown) => error && console.error('[System] download not opened:', error)
  shell.openPath(filePath).then(tell, tell)
}

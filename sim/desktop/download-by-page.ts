import { EventEmitter, once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { thisPc } from '../pc'
import type { BrowserEvent, BrowserPipe, Protocol } from './browser-pipe'
import { DownloadItem } from './download-item'

type Progress = Protocol.Browser.downloadProgressPayload

/** The ends of the browser's downloads, each under its id. */
const ends = new EventEmitter()

/** Lets the pages of one browser context download; the files wait until it is known where they go. */
export async function allowDownloads(pipe: BrowserPipe, browserContextId?: string) {
  await pipe.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    browserContextId,
    downloadPath: path.join(thisPc().root, 'desktop/downloads'),
    eventsEnabled: true,
  })
}

export function followDownloads({ method, params }: BrowserEvent) {
  if (method === 'Browser.downloadProgress' && params.state !== 'inProgress') {
    ends.emit(params.guid, params)
  }
}

/** A page has started a download: the browser fetches it while the program is asked. */
export async function takeDownload(
  { url, guid, suggestedFilename }: Protocol.Page.downloadWillBeginPayload,
  session: EventEmitter,
  contents: object,
) {
  const ended = once(ends, guid)
  const item = new DownloadItem(url, suggestedFilename)
  const place = await item.findPlace(session, contents)
  const [{ state, filePath, totalBytes }] = (await ended) as [Progress]
  if (!filePath) return item.end('interrupted')
  item.total = totalBytes
  item.received = totalBytes
  if (place && !item.signal.aborted) fs.copyFileSync(filePath, place)
  fs.rmSync(filePath, { force: true })
  item.finish(state === 'completed' ? 'completed' : 'interrupted')
}

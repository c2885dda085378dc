import fs from 'node:fs'
import http from 'node:http'
import { pipeline } from 'node:stream/promises'
import { DownloadItem } from './download-item'
import { mappedAddress } from './hosts'

/** Downloads an address that the program names. */
export async function fetchFile(url: string, session: NodeJS.EventEmitter) {
  const item = new DownloadItem(new URL(url).href)
  try {
    const response = await open(item)
    item.total = Number(response.headers['content-length'] ?? 0)
    item.mimeType = response.headers['content-type'] ?? ''
    const file = await item.findPlace(session)
    if (!file) {
      response.destroy()
      return
    }
    response.on('data', (chunk: Buffer) => {
      item.received += chunk.length
    })
    await pipeline(response, fs.createWriteStream(file), { signal: item.signal })
    item.finish(response.statusCode === 200 ? 'completed' : 'interrupted')
  } catch (error) {
    console.error('[Desktop] download failed:', error)
    item.end('interrupted')
  }
}

/** Follows the redirects to the file itself. */
async function open(item: DownloadItem): Promise<http.IncomingMessage> {
  const address = item.getURL()
  const { url, host } = mappedAddress(address)
  const response = await new Promise<http.IncomingMessage>((resolve, reject) => {
    http.get(url, { headers: { host }, signal: item.signal }, resolve).on('error', reject)
  })
  const { location } = response.headers
  if (!location || Math.floor((response.statusCode ?? 0) / 100) !== 3) return response
  response.resume()
  item.chain.push(new URL(location, address).href)
  return open(item)
}

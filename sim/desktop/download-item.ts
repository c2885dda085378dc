import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import type * as Electron from 'electron'
import { fault } from './faults'
import { mappedAddress } from './hosts'
import { note } from './log'
import { type Offers, PlatformObject, prevented } from './stand-in'

type State = 'progressing' | 'completed' | 'cancelled' | 'interrupted'

/** One download of the built-in download manager. */
export class DownloadItem extends PlatformObject implements Offers<Electron.DownloadItem> {
  #chain: string[]
  #state: State = 'progressing'
  #savePath = ''
  #received = 0
  #total = 0
  #mimeType = ''
  #stop = new AbortController()

  constructor(
    url: string,
    private readonly manager: NodeJS.EventEmitter,
  ) {
    super()
    this.#chain = [new URL(url).href]
  }

  getURL = () => this.#chain.at(-1) as string
  getURLChain = () => [...this.#chain]
  getState = () => this.#state
  getSavePath = () => this.#savePath
  getReceivedBytes = () => this.#received
  getTotalBytes = () => this.#total
  getMimeType = () => this.#mimeType
  getFilename = () => decodeURIComponent(path.posix.basename(new URL(this.getURL()).pathname))
  setSavePath(file: string) {
    this.#savePath = file
  }
  cancel() {
    this.#stop.abort()
    this.#end('cancelled')
  }

  async start() {
    try {
      const response = await this.#open(this.getURL())
      this.#total = Number(response.headers['content-length'] ?? 0)
      this.#mimeType = response.headers['content-type'] ?? ''
      if (prevented(this.manager, 'will-download', {}, this)) {
        response.destroy()
        return
      }
      if (!this.#savePath) throw new Error('the simulated desktop has no save dialog yet')
      response.on('data', (chunk: Buffer) => {
        this.#received += chunk.length
      })
      await pipeline(response, fs.createWriteStream(this.#savePath), { signal: this.#stop.signal })
      const end = fault('download') ?? (response.statusCode === 200 ? 'completed' : 'interrupted')
      if (end !== 'never') this.#end(end)
    } catch (error) {
      console.error('[Desktop] download failed:', error)
      this.#end('interrupted')
    }
  }

  async #open(address: string): Promise<http.IncomingMessage> {
    const { url, host } = mappedAddress(address)
    const response = await new Promise<http.IncomingMessage>((resolve, reject) => {
      const options = { headers: { host }, signal: this.#stop.signal }
      http.get(url, options, resolve).on('error', reject)
    })
    const { location } = response.headers
    if (!location || Math.floor((response.statusCode ?? 0) / 100) !== 3) return response
    response.resume()
    this.#chain.push(new URL(location, address).href)
    return this.#open(this.getURL())
  }

  #end(state: State) {
    if (this.#state !== 'progressing') return
    this.#state = state
    note('download', { url: this.#chain[0], file: this.#savePath, state })
    this.emit('done', {}, state)
  }
}

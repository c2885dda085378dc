import path from 'node:path'
import type * as Electron from 'electron'
import { fault } from './faults'
import { note } from './log'
import { askWhereToSave } from './save-dialog'
import { type Offers, PlatformObject, prevented } from './stand-in'

type State = 'progressing' | 'completed' | 'cancelled' | 'interrupted'

/** One download of the built-in download manager, wherever its bytes come from. */
export class DownloadItem extends PlatformObject implements Offers<Electron.DownloadItem> {
  readonly chain: string[]
  received = 0
  total = 0
  mimeType = ''
  #state: State = 'progressing'
  #savePath = ''
  readonly #stop = new AbortController()
  /** aborted when the program or the operator gives the download up */
  readonly signal = this.#stop.signal

  constructor(
    url: string,
    private readonly name?: string,
  ) {
    super()
    this.chain = [url]
  }

  getURL = () => this.chain.at(-1) as string
  getURLChain = () => [...this.chain]
  getState = () => this.#state
  getSavePath = () => this.#savePath
  getReceivedBytes = () => this.received
  getTotalBytes = () => this.total
  getMimeType = () => this.mimeType
  getFilename = () =>
    this.name ?? decodeURIComponent(path.posix.basename(new URL(this.getURL()).pathname))
  setSavePath(file: string) {
    this.#savePath = file
  }
  cancel() {
    this.#stop.abort()
    this.end('cancelled')
  }

  /** Where the file goes: the program says it, or else the operator; nowhere if either refuses. */
  async findPlace(session: NodeJS.EventEmitter, contents?: object): Promise<string | undefined> {
    const refused = prevented(session, 'will-download', {}, this, contents)
    if (!refused) this.#savePath ||= (await askWhereToSave(this.getFilename())) ?? ''
    if (refused || !this.#savePath) this.cancel()
    return this.signal.aborted ? undefined : this.#savePath
  }

  /** Ends it as the transfer did, or as the PC's faults say. */
  finish(state: State) {
    const end = fault('download') ?? state
    if (end !== 'never') this.end(end)
  }

  end(state: State) {
    if (this.#state !== 'progressing') return
    this.#state = state
    note('download', { url: this.chain[0], file: this.#savePath, state })
    this.emit('done', {}, state)
  }
}

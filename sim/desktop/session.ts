/*
 * Keeps one session for each partition name, with its hooks, its permissions and the pages open in
 * it. A named partition gets a browser context of its own when its id is first asked for, while
 * the default one uses the browser's own. A changed hook or handler is stored first and then
 * announced to the open pages, which have registered a function for this.
 */
import type * as Electron from 'electron'
import { browser } from './browser'
import { allowDownloads } from './download-by-page'
import { fetchFile } from './download-by-program'
import { fault } from './faults'
import { note } from './log'
import { openPage, type Page } from './page'
import { Permissions } from './permissions'
import { loud, type Offers, PlatformObject } from './stand-in'

type HeaderHook = (
  details: Electron.OnHeadersReceivedListenerDetails,
  callback: (response: Electron.HeadersReceivedResponse) => void,
) => void

/** What the browser calls the platform's kinds of stored data. */
const storageTypes: Record<string, string> = {
  cookies: 'cookies',
  filesystem: 'file_systems',
  indexdb: 'indexeddb',
  localstorage: 'local_storage',
  shadercache: 'shader_cache',
  serviceworkers: 'service_workers',
  cachestorage: 'cache_storage',
}

/** Cookies, stored data and hooks that several windows share. */
export class Session extends PlatformObject implements Offers<Electron.Session> {
  headerHook: HeaderHook | null = null
  readonly permissions = new Permissions()
  /** the open pages, each with what tells it about a new hook */
  readonly pages = new Map<Promise<Page>, () => void>()
  /**
   * Holds the promise, not the id, so windows that open at the same moment share one context
   * instead of creating two.
   */
  #context: Promise<string> | undefined

  constructor(private readonly partition: string) {
    super()
    if (partition.startsWith('persist:')) {
      throw new Error('the simulated desktop has no stored partition besides the default one yet')
    }
  }

  /** The browser's own name for a partition; the default one needs none. */
  async browserContextId(): Promise<string | undefined> {
    if (!this.partition) return undefined
    this.#context ??= this.#createContext()
    return this.#context
  }

  async #createContext() {
    const pipe = await browser()
    const { browserContextId } = await pipe.send('Target.createBrowserContext')
    // Awaited before the id is given out, so no page can open in the context ahead of this step.
    await allowDownloads(pipe, browserContextId)
    return browserContextId
  }

  /**
   * Reaches the pages registered at this moment; the new value must already be stored when it
   * runs.
   */
  #tellPages() {
    for (const tell of this.pages.values()) tell()
  }

  readonly webRequest = loud('session.webRequest', {
    onHeadersReceived: (...args: [HeaderHook | null] | [unknown, HeaderHook | null]) => {
      // The hook is the last argument whether or not a filter precedes it, and null removes it.
      this.headerHook = args.at(-1) as HeaderHook | null
      this.#tellPages()
    },
  }) as unknown as Electron.WebRequest

  setPermissionRequestHandler(handler: Permissions['onRequest']) {
    this.permissions.onRequest = handler
    this.#tellPages()
  }
  setPermissionCheckHandler(handler: Permissions['onCheck']) {
    this.permissions.onCheck = handler
    this.#tellPages()
  }

  async clearStorageData({ origin = '*', storages }: Electron.ClearStorageDataOptions = {}) {
    const failure = fault('clearStorage')
    if (failure) throw new Error(failure)
    // The command has to go through a page of this session to reach its partition's data. Without
    // an open one, a blank page is opened for the purpose.
    const [open] = this.pages.keys()
    const page = await (open ?? this.#openBlank())
    // For example ['cookies', 'indexdb'] is sent as "cookies,indexeddb"; without a list everything
    // goes.
    await page.send('Storage.clearDataForOrigin', {
      origin,
      storageTypes: storages?.map((type) => storageTypes[type]).join(',') ?? 'all',
    })
    // A page that was already open belongs to a window and must stay.
    if (!open) page.close()
    note('stored-data-cleared', { partition: this.partition, storages })
  }

  async #openBlank() {
    const browserContextId = await this.browserContextId()
    return openPage({ width: 100, height: 100, browserContextId }, { event() {} })
  }

  downloadURL(url: string) {
    void fetchFile(url, this)
  }
}

const sessions = new Map<string, Session>()

export function sessionOf(partition = ''): Session {
  // The same name gives the same object, and the empty name is the default session. If the
  // constructor refuses a name, nothing is stored for it.
  const found = sessions.get(partition) ?? new Session(partition)
  sessions.set(partition, found)
  return found
}

export const session = loud('session', {
  get defaultSession() {
    return sessionOf()
  },
  fromPartition: sessionOf,
})

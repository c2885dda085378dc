import fs, { type FileHandle } from 'node:fs/promises'
import http, { type ClientRequest, type IncomingMessage } from 'node:http'
import https from 'node:https'
import path from 'node:path'
import { noteMade } from '../modules/auto-print/made-in-this-run'
import { LARGEST_FILE } from '../shared/largest-file'
import { randomLetters } from '../shared/random-letters'
import { moveIntoPlace } from '../shared/state-file'
import type { FetchTurn } from './fetch-turn'

/** A connection that carries nothing for so long is given up. */
const IDLE_LIMIT_MS = 60_000

/** In bytes. What customers send leaves so much to the program, whose queue has to be saved at any time. */
const ROOM_TO_LEAVE = 50 * 2 ** 20

/**
 * Fetches a file. Under the target's name there is never a part of one, also after a power cut, but for files
 * that are too large to print: one that never ends would fill the disk.
 */
export async function fetchFile(
  address: unknown,
  target: string,
  turn?: FetchTurn,
): Promise<string> {
  const url = parseAddress(address)
  // No server would hold the connection until the turn has come again.
  while (!(await fetchInTurn(url, target, turn))) await turn?.begun
  return target
}

/** False when its order has to wait for another turn. */
async function fetchInTurn(url: URL, target: string, turn: FetchTurn | undefined) {
  const client = url.protocol === 'https:' ? https : http
  // A connection of its own: one that served an earlier file may be ending just now.
  const transfer = new Transfer(client.get(url, { agent: false }), turn)
  const temporary = `${target}.download-${Date.now()}-${randomLetters(6)}`
  noteMade(temporary)
  try {
    await transfer.answered()
    await transfer.writeTo(await fs.open(temporary, 'wx'), path.dirname(target))
    if (!transfer.isPutOff) await moveIntoPlace(temporary, target)
    return !transfer.isPutOff
  } finally {
    transfer.end()
    await fs.rm(temporary, { force: true }).catch(() => {})
  }
}

async function leaveRoom(folder: string) {
  // Not every drive tells.
  const drive = await fs.statfs(folder).catch(() => undefined)
  if (drive && drive.bavail * drive.bsize < ROOM_TO_LEAVE) throw new Error('磁盘空间不足')
}

function parseAddress(address: unknown) {
  if (typeof address !== 'string' || !address.trim()) throw new Error('Invalid file URL provided')
  try {
    return new URL(address)
  } catch (error) {
    throw new Error(`Invalid URL format: ${(error as Error).message}`)
  }
}

/** One request with its answer. Of several failures, which often cause each other, the first one counts. */
class Transfer {
  private failure: Error | undefined
  private response: IncomingMessage | undefined
  private received = 0
  /** the order has to wait for another turn */
  isPutOff = false
  /** so it has, or more than anybody prints has come */
  private isEnough = false
  private readonly patience = setTimeout(
    () => this.fail(new Error('Download timeout')),
    IDLE_LIMIT_MS,
  ).unref()

  constructor(
    private readonly request: ClientRequest,
    private readonly turn: FetchTurn | undefined,
  ) {
    // Stays to the end: what comes after a whole answer is an error of the request, too.
    request.on('error', (error: NodeJS.ErrnoException) => {
      if (!this.response?.complete) this.fail(error)
      else if (error.code?.startsWith('HPE_')) this.fail(this.tooLong())
    })
    request.once('socket', (socket) => socket.once('connect', () => this.patience.refresh()))
  }

  answered(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.request.once('close', () => reject(this.failure))
      this.request.once('response', (response) => {
        this.response = response
        this.patience.refresh()
        response.on('error', (error) => this.fail(this.brokenOff(error)))
        if (response.statusCode === 200) {
          this.turn?.announce(this.expected)
          resolve()
        } else reject(new Error(`Download failed, status code: ${response.statusCode}`))
      })
    })
  }

  /** Completes when the whole answer is on disk; closes the file in any case. */
  async writeTo(file: FileHandle, folder: string) {
    try {
      for await (const bytes of this.response ?? []) {
        this.patience.refresh()
        this.received += bytes.length
        this.turn?.receive(bytes.length)
        await leaveRoom(folder)
        await file.appendFile(bytes)
        this.isPutOff = this.turn?.state === 'waits'
        this.isEnough = this.isPutOff || this.received > LARGEST_FILE
        if (this.isEnough) break
      }
      await file.sync()
    } catch (error) {
      throw this.failure ?? error
    } finally {
      await file.close()
    }
    if (this.failure) throw this.failure
  }

  end() {
    clearTimeout(this.patience)
    this.request.destroy()
  }

  private fail(error: Error) {
    if (!this.isEnough) this.failure ??= error
    this.request.destroy()
  }

  /** 0 when the server does not tell. */
  private get expected() {
    return Number(this.response?.headers['content-length']) || 0
  }

  private tooLong() {
    return new Error(`下载字节数超过 Content-Length: ${this.expected + 1} > ${this.expected}`)
  }

  private brokenOff({ code, message }: NodeJS.ErrnoException) {
    if (code !== 'ECONNRESET') return new Error(`下载响应流错误: ${message}`)
    if (!this.expected) return new Error('下载响应被中断')
    const received = this.received + (this.response?.readableLength ?? 0)
    return new Error(`下载不完整: 收到 ${received} 字节，期望 ${this.expected} 字节`)
  }
}

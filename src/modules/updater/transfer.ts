import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { pipeline } from 'node:stream/promises'
import type { DownloadProgress, UpdateManifest } from '../../shared/records/update'
import { safeSendToRenderer } from '../base/safe-send'
import type { UpdateChecker as Checker } from '.'
import { downloadFile } from './fetch-to-file'

/** By file. The checker of a rebuilt window joins the transfer that the one before it has begun. */
const transfers = new Map<string, Promise<void>>()

/** Whether a file is still being downloaded, so that it lacks its end. */
export const isTransferring = (file: string) => transfers.has(file)

/** Fetches an installer and tells whether it is the right one. */
export const transfer = {
  async _download(this: Checker, url: string, dest: string): Promise<void> {
    if (!transfers.has(dest)) {
      const running = downloadFile(url, dest, (progress) => this._showProgress(progress))
      transfers.set(
        dest,
        running.finally(() => transfers.delete(dest)),
      )
    }
    await transfers.get(dest)
    const { size } = fs.statSync(dest)
    this._showProgress({ percent: 100, transferred: size, total: size, speed: 0 })
    safeSendToRenderer(this.mainWindow, 'update-download-complete', { size })
  },

  _showProgress(this: Checker, progress: DownloadProgress): void {
    this.downloadProgress = progress
    safeSendToRenderer(this.mainWindow, 'update-download-progress', progress)
  },

  /** `checksum` is a SHA-256, also behind "sha256:"; without one no file is right. */
  async _verify(this: Checker, filePath: string, checksum?: string): Promise<boolean> {
    const { size } = fs.statSync(filePath)
    const expected = (checksum ?? '').replace(/^sha256:/i, '').toLowerCase()
    const digest = await digestOf(filePath)
    const isRight = digest !== undefined && digest === expected
    const verdict = isRight ? 'is right' : `should have ${expected || 'a checksum'}`
    console.log(`[Updater] ${filePath}: ${size} bytes, SHA-256 ${digest}, ${verdict}`)
    return isRight
  },

  /** A release names its checksum in one of two places, or in both; one match is enough. */
  async _isInstallerOf(
    this: Checker,
    { packages, checksum }: UpdateManifest,
    filePath: string,
  ): Promise<boolean> {
    for (const expected of new Set([packages?.cold?.hash, checksum])) {
      if (expected && (await this._verify(filePath, expected))) return true
    }
    return false
  },
}

async function digestOf(file: string) {
  const hash = createHash('sha256')
  try {
    await pipeline(fs.createReadStream(file), hash)
    return hash.digest('hex')
  } catch (error) {
    console.error('[Updater] The installer cannot be read:', error)
    return undefined
  }
}

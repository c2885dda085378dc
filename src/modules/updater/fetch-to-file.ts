import fs from 'node:fs/promises'
import type { DownloadProgress } from '../../shared/records/update'
import { exchange } from './platform-client'

const PATIENCE = { ms: 120_000, text: '下载超时' }
const MOST_REDIRECTS = 5
const PROGRESS_SPACING = 500

type Show = (progress: DownloadProgress) => void

/** Loads what lies at an address into a file. When that fails, there is none. */
export async function downloadFile(
  address: string,
  file: string,
  show: Show,
  redirects = MOST_REDIRECTS,
): Promise<void> {
  if (!address) throw new Error('下载地址不能为空')
  const elsewhere = await exchange(address, { patience: PATIENCE }, async (answer, bytes) => {
    const { statusCode: status = 0, headers } = answer
    if (status >= 300 && status < 400 && headers.location && redirects) return headers.location
    if (status !== 200 && status !== 206) throw new Error(`下载失败，状态码: ${status}`)
    await write(file, counting(bytes, Number(headers['content-length']) || 0, show))
    return undefined
  })
  if (elsewhere !== undefined) await downloadFile(elsewhere, file, show, redirects - 1)
}

async function write(file: string, bytes: AsyncIterable<Buffer>) {
  try {
    await fs.writeFile(file, bytes, { flush: true })
  } catch (error) {
    console.error('[Updater] The download broke off:', error)
    await fs.rm(file, { force: true }).catch(() => {})
    throw error
  }
}

async function* counting(bytes: AsyncIterable<Buffer>, total: number, show: Show) {
  let transferred = 0
  let shown = { at: performance.now(), transferred }
  for await (const part of bytes) {
    transferred += part.length
    const elapsed = performance.now() - shown.at
    if (elapsed >= PROGRESS_SPACING) {
      const percent = total && Math.floor((transferred / total) * 100)
      const speed = Math.round(((transferred - shown.transferred) * 1000) / elapsed)
      show({ percent, transferred, total, speed })
      shown = { at: performance.now(), transferred }
    }
    yield part
  }
}

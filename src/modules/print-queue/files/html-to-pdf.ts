import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { BrowserWindow, type Size, type WebContents } from 'electron'
import type { PrintTask } from '../../../shared/records/print-task'
import { within } from '../../../shared/time-limit'
import { ISOLATED, keepInPlace } from '../../base/keep-in-place'
import { LOG_ACTIONS } from '../../base/log-actions'
import { logError, stringifyArg } from '../../base/log-helpers'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'

const IMAGES = new Set(['.png', '.jpg', '.jpeg', '.bmp', '.gif', '.webp'])
const PAPER = {
  pageSize: 'A4',
  printBackground: true,
  margins: { top: 0, bottom: 0, left: 0, right: 0 },
} as const

/** No page may hold up the next one for longer. */
const LIMIT_MS = 60_000

/** The page itself is to blame: what it shows cannot be printed, or has ended its process. */
export class UnprintablePage extends Error {}

/** A page that is made for one document. */
export interface PageToPrint {
  pageSize: Size
  /** a script that runs in the page first, and tells what speaks against printing it */
  check: string
}

type HtmlPrintResult = { success: true } | { success: false; error: string; needsRetry?: true }

/**
 * Prints web pages, through a PDF. Nobody calls `printHtmlFile` yet: the file check passes customers' PDFs and
 * photos only.
 */
export const htmlToPdf = {
  /** Answers when the document is with the printer. Images go there as they are. */
  async printHtmlFile(
    this: Handler,
    filePath: string,
    printerName: string,
    _task?: PrintTask | null,
    copies = 1,
  ): Promise<HtmlPrintResult> {
    const submit = async (file: string, complaint: string): Promise<HtmlPrintResult> => {
      const result = await this._submitPrintJob(file, printerName, copies)
      return result.success
        ? { success: true }
        : { success: false, error: result.error || complaint }
    }
    if (IMAGES.has(path.extname(filePath).toLowerCase())) return submit(filePath, '图片打印失败')
    const name = `print_temp_${Date.now()}_${Math.random().toString(36).slice(2, 8)}.pdf`
    const pdf = path.join(os.tmpdir(), name)
    try {
      await fs.promises.writeFile(pdf, await this._htmlToPdfBuffer(filePath))
      return await submit(pdf, '打印失败')
    } catch (error) {
      logError(LOG_ACTIONS.PRINT_SUBMIT_ERROR, '[printHtmlFile] 打印失败:', error)
      const text = stringifyArg(error) || 'HTML转PDF打印失败'
      return { success: false, error: text, needsRetry: true }
    } finally {
      await fs.promises.rm(pdf, { force: true }).catch(() => {})
    }
  },

  printDocumentAsHtml(
    this: Handler,
    ...document: [filePath: string, printerName: string, task?: PrintTask | null, copies?: number]
  ): Promise<HtmlPrintResult> {
    return this.printHtmlFile(...document)
  },

  /** One after the other: all pages are rendered in the same window. */
  _htmlToPdfBuffer(this: Handler, filePath: string, page?: PageToPrint): Promise<Buffer> {
    const conversion = this._htmlPdfChain.then(() => this._doHtmlToPdf(filePath, page))
    // Without its result, which can be large, and the next one may come only in months.
    const end = () => {}
    this._htmlPdfChain = conversion.then(end, end)
    return conversion
  },

  async _doHtmlToPdf(this: Handler, filePath: string, page?: PageToPrint): Promise<Buffer> {
    if (!this._htmlPdfWindow || this._htmlPdfWindow.isDestroyed()) {
      this._htmlPdfWindow = createWindow()
    }
    const window = this._htmlPdfWindow
    let isReusable = false
    try {
      const rendered = whileAlive(window.webContents, render(window, filePath, page))
      const pdf = await within(LIMIT_MS, rendered, undefined)
      if (!pdf) throw new UnprintablePage('处理超时')
      // What a picture has unpacked would stay in memory.
      isReusable = !page
      return pdf
    } finally {
      if (!isReusable) {
        if (!window.isDestroyed()) window.destroy()
        this._htmlPdfWindow = null
      }
    }
  },
}

async function render(window: BrowserWindow, filePath: string, page?: PageToPrint) {
  const { webContents } = window
  await window.loadFile(filePath).catch((error) => {
    throw new Error(`加载HTML文件失败: ${error.code ?? error.message}`)
  })
  if (!page) return webContents.printToPDF(PAPER)
  const complaint = await webContents.executeJavaScript(page.check)
  if (complaint) throw new UnprintablePage(complaint)
  return webContents.printToPDF({ ...PAPER, pageSize: page.pageSize })
}

/** Whoever waits for a page's work never hears that its process has ended. */
async function whileAlive<Result>(contents: WebContents, work: Promise<Result>): Promise<Result> {
  let crashed = () => {}
  let closed = () => {}
  const end = new Promise<never>((_, reject) => {
    crashed = () => reject(new UnprintablePage('内容过大'))
    closed = () => reject(new Error('窗口已关闭'))
  })
  contents.once('render-process-gone', crashed).once('destroyed', closed)
  try {
    return await Promise.race([work, end])
  } finally {
    contents.off('render-process-gone', crashed).off('destroyed', closed)
  }
}

function createWindow() {
  const window = new BrowserWindow({
    show: false,
    width: 1200,
    height: 1600,
    webPreferences: ISOLATED,
  })
  keepInPlace(window.webContents)
  return window
}
